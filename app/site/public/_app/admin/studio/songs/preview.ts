// A song can be heard right in the list, one at a time. It plays on while the tab is drawn anew.
import { ownPath } from '../../../shared/samehost.ts';
import { t } from '../../../shared/texts.ts';
import { render } from '../../frame.ts';
import { toast } from '../../notices.ts';
import { action, onLogout } from '../../registry.ts';
import { trackById } from '../../state.ts';

let playing: { id: string; audio: HTMLAudioElement } | undefined;

export function isPlaying(id: string): boolean {
  return playing?.id === id;
}

export function stopPlay(): void {
  playing?.audio.pause();
  playing = undefined;
}

onLogout(stopPlay);

action('play', ({ dataset }) => {
  const id = dataset['id']!;
  const wasOn = isPlaying(id);
  stopPlay();
  if (!wasOn) start(id);
  render();
});

function start(id: string): void {
  const failed = () => toast(t('chm.no_audio'), true);
  if (!trackById(id)?.has_audio) {
    failed();
    return;
  }
  const audio = new Audio(ownPath(`/a/${encodeURIComponent(id)}`));
  playing = { id, audio };
  const end = () => {
    if (playing?.audio !== audio) return;
    stopPlay();
    render();
  };
  audio.addEventListener('ended', end);
  audio.addEventListener('error', () => {
    if (playing?.audio === audio) failed();
    end();
  });
  // A browser that doesn't let it play says so by its button.
  audio.play().catch(() => {});
}
