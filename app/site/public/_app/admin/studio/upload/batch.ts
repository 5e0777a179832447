// Uploads songs one after the other. The site only notes them at first; one commit at the end publishes all of them. Songs
// that come while a batch is on its way join it.
//
// When the session ends, the batch does, too. Its songs stay as failed ones and can go on after the login, each from where
// it was. So can those that met a dead connection.
import { Refusal } from '../../../shared/request.ts';
import { t } from '../../../shared/texts.ts';
import { reload } from '../../api.ts';
import { render } from '../../frame.ts';
import { aiPick } from '../../lists.ts';
import { errorText, toast } from '../../notices.ts';
import { action } from '../../registry.ts';
import { loaded, moodField, type Raw, S } from '../../state.ts';
import { putPair } from '../songs/picture.ts';
import { change } from '../songs/save.ts';
import { toSrt } from '../songs/srt.ts';
import { checkAudio, isWav } from './check.ts';
import type { NewSong } from './files.ts';
import { paced } from './pace.ts';
import { imgFiles } from './pictures.ts';
import { paint } from './progress.ts';
import { putAudio } from './send.ts';
import { type Step, type Upload, uploads } from './uploads.ts';

interface Song extends NewSong {
  upload: Upload;
  /** Its key, once the site has its record. */
  id?: string;
  /** The site has its audio. */
  isSent?: boolean;
}

const LANGS_MAX = 2;

/** Songs that wait for their turn. */
const queue: Song[] = [];
/** Songs that nothing is wrong with: the session ended, or the connection was gone. */
const stopped = new Set<Song>();
let made = 0;
let isRunning = false;
/** Bytes a millisecond in the fastest transfer so far. */
let speed = 0;

export function uploadSongs(songs: NewSong[]): void {
  const added = songs.map((song): Song => {
    const key = `u${Date.now().toString(36)}${made++}`;
    return { ...song, upload: { key, name: song.title, step: 'wait', pct: 0 } };
  });
  uploads.list.push(...added.map(({ upload }) => upload));
  begin(added);
}

action('up-x', ({ dataset }) => {
  uploads.list = uploads.list.filter(({ key }) => key !== dataset['key']);
  render();
});

action('up-again', () => {
  const songs = [...stopped].filter(({ upload }) => uploads.list.includes(upload));
  stopped.clear();
  for (const { upload } of songs) Object.assign(upload, { step: 'wait', pct: 0, error: undefined, canGoOn: false });
  begin(songs);
});

function begin(songs: Song[]): void {
  queue.push(...songs);
  const { batch } = uploads;
  if (batch && !batch.fin) batch.n += songs.length;
  if (!isRunning) {
    isRunning = true;
    void run().finally(() => {
      isRunning = false;
    });
  }
  render();
}

async function run(): Promise<void> {
  while (queue.length > 0) {
    const batch = { n: queue.length, done: 0, fin: false };
    uploads.batch = batch;
    let sent = 0;
    for (let song = queue.shift(); song; song = queue.shift()) {
      if (await upload(song)) sent++;
      batch.done++;
      if (!S.state) return stop(song);
      paint();
    }
    batch.fin = true;
    paint();
    // Without this the site publishes them by itself a little later.
    if (sent > 0) await paced(() => change('POST', '/api/admin/commit')).catch(() => {});
    uploads.batch = null;
    await reload().catch(render);
    if (sent > 0) toast(t('studio.up_done', { n: sent }));
  }
}

/** The session has ended. */
function stop(current: Song): void {
  const left = [...(uploads.list.includes(current.upload) ? [current] : []), ...queue.splice(0)];
  const error = t('err.auth.required');
  for (const song of left) {
    Object.assign(song.upload, { step: 'fail', error, canGoOn: true });
    stopped.add(song);
  }
  uploads.batch = null;
}

/** Says whether it went well. If not, the song's row says why. */
async function upload(song: Song): Promise<boolean> {
  try {
    if (!song.isSent) await sendSong(song);
    step(song, 'side');
    await sendBeside(song);
    // What was refused for the end of the session is still to be done.
    loaded();
    uploads.list = uploads.list.filter((one) => one !== song.upload);
    return true;
  } catch (error) {
    song.upload.error = error instanceof Unusable ? error.message : errorText(error);
    if (error instanceof Refusal && error.code === 'err.network') {
      song.upload.canGoOn = true;
      stopped.add(song);
    }
    step(song, 'fail');
    return false;
  }
}

/** The file is at fault. The message is for the artist. */
class Unusable extends Error {}

async function sendSong(song: Song): Promise<void> {
  const { file } = song;
  step(song, isWav(file) ? 'prepare' : 'upload');
  const checked = await checkAudio(file, (pct) => step(song, 'prepare', pct));
  if ('err' in checked) throw new Unusable(checked.err);
  const { audio, duration, type } = checked;
  step(song, 'upload');
  song.id ??= await create(song, duration);
  step(song, 'audio');
  const progress = (bytes: number) => step(song, 'audio', Math.min(99, (bytes / audio.size) * 100));
  await paced(
    async () => {
      const began = performance.now();
      await putAudio(song.id!, audio, type, true, progress);
      speed = Math.max(speed, audio.size / (performance.now() - began));
    },
    speed && audio.size / speed,
  );
  song.isSent = true;
}

async function create({ title, genres, langs, moods }: Song, duration: number): Promise<string> {
  const tool = aiPick();
  const record = {
    title,
    genres,
    duration,
    ...(langs.length > 0 && { langs: langs.slice(0, LANGS_MAX) }),
    ...(moods.length > 0 && moodField() && { ext: { mood: moods } }),
    ...(tool && { ai_tool: tool }),
  };
  const { track } = await paced(() => change('POST', '/api/admin/tracks?defer=1', record));
  return (track as Raw)['id'] as string;
}

/** A song without its picture or lyrics is still a song, so nothing that goes wrong here holds it up. */
async function sendBeside({ id, picture, lyrics }: Song): Promise<void> {
  const song = `/api/admin/tracks/${encodeURIComponent(id!)}`;
  const pictures = picture && (await imgFiles(picture));
  if (pictures) await paced(() => putPair(`${song}/image`, pictures.small, pictures.large)).catch(() => {});
  const words = toSrt((await lyrics?.text().catch(() => '')) ?? '', 0);
  if (words) await paced(() => change('PUT', `${song}/lyrics`, words, 'text/plain; charset=utf-8')).catch(() => {});
}

function step({ upload }: Song, to: Step, pct = 0): void {
  Object.assign(upload, { step: to, pct });
  paint();
}
