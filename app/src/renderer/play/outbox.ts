// Plays and likes wait in the main process and go to the service together. The page shows how many wait, and can have
// them sent at once.
import type { OutboxState } from '../../play/bridge.ts';
import { DEVICE } from '../frame/device.ts';
import { toast } from '../frame/dialogs.ts';
import { action, atStart, painter } from '../frame/registry.ts';
import { S, tvr } from '../frame/state.ts';
import { $, clock, t } from '../frame/text.ts';

/** The line that tells what waits. */
export function sendStatus(status: OutboxState | null): string {
  if (status?.pending) return t('send.pending2', { n: status.pending });
  return status?.sent_at ? t('send.done_at', { t: clock(status.sent_at) }) : t('send.none');
}

/** Keeps a status and brings the settings screen up to date, when it is open. */
function paintOutbox(status: OutboxState | null): void {
  S.box = status;
  const line = $('send-st');
  const button = $<HTMLButtonElement>('b-send');
  if (line) line.textContent = sendStatus(status);
  if (!button) return;
  button.disabled = !status?.pending || S.sending;
  button.classList.toggle('busy', S.sending);
  button.setAttribute('aria-busy', String(S.sending));
}

async function sendNow(): Promise<void> {
  if (S.sending) return;
  S.sending = true;
  paintOutbox(S.box);
  const { ok } = await tvr.sendNow().catch(() => ({ ok: false }));
  S.sending = false;
  paintOutbox(S.box);
  toast(t(ok ? 'send.ok' : 'send.fail'));
}

action('send-now', () => void sendNow());
painter('outbox', () => paintOutbox(S.box));

atStart('outbox', () => {
  tvr.onOutbox(paintOutbox);
  tvr.outboxStart(DEVICE).then(paintOutbox, () => {});
});
