// Sends a song's audio to the site, with its progress. The artist site takes it in one request; other editions of its
// server say that they want it in parts, or have it sent to their storage directly.
import { isGood, Refusal, readAnswer } from '../../../shared/request.ts';
import { ownPath } from '../../../shared/samehost.ts';
import { api, noteRefusal } from '../../api.ts';
import { type Raw, S } from '../../state.ts';

type Progress = (bytes: number) => void;
/** What other editions say about uploads. */
type Transport = { storage?: string; upload_chunk?: number };

const TOKEN_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789';
const TOKEN_LENGTH = 16;

/** With `defer` the site publishes the song with the next commit. */
export async function putAudio(id: string, file: Blob, type: string, defer: boolean, progress: Progress): Promise<Raw> {
  const song = `/api/admin/tracks/${encodeURIComponent(id)}`;
  const { storage, upload_chunk: chunk } = (S.ui ?? {}) as Transport;
  if (storage === 'r2') return putDirectly(song, file, type, defer, progress);
  if (!chunk || file.size <= chunk) {
    return apiPut(`${song}/audio${defer ? '?defer=1' : ''}`, file, type, progress);
  }
  const parts = Math.ceil(file.size / chunk);
  const upload = token();
  let answer: Raw = {};
  for (let part = 0; part < parts; part++) {
    const from = part * chunk;
    const query = `${defer ? 'defer=1&' : ''}part=${part}&parts=${parts}&size=${file.size}&upload=${upload}`;
    const bytes = file.slice(from, from + chunk);
    answer = await apiPut(`${song}/audio?${query}`, bytes, type, (sent) => progress(from + sent));
  }
  return answer;
}

/** The site signs an address of its storage, and hears when everything is there. */
async function putDirectly(song: string, file: Blob, type: string, defer: boolean, progress: Progress): Promise<Raw> {
  type Target = { url: string; type: string; key: string };
  const target = await api<Target>('POST', `${song}/upload-url`, { type, size: file.size });
  const { status } = await xhrPut(target.url, file, target.type, progress).catch(() => {
    throw new Refusal(0, 'err.upload.direct');
  });
  if (!isGood(status)) throw new Refusal(status, 'err.upload.direct', { status });
  return api('POST', `${song}/audio-done${defer ? '?defer=1' : ''}`, { key: target.key, type: target.type });
}

/** A request of the admin screen whose progress can be seen. It is never repeated. */
async function apiPut(path: string, body: Blob, type: string, progress: Progress): Promise<Raw> {
  const { status, text } = await xhrPut(path, body, type, progress);
  try {
    return readAnswer<Raw>(status, text);
  } catch (error) {
    noteRefusal(path, error as Refusal);
    throw error;
  }
}

/** `fetch` says nothing about how much is sent. */
function xhrPut(url: string, body: Blob, type: string, progress: Progress) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('PUT', ownPath(url));
    request.setRequestHeader('content-type', type);
    request.upload.onprogress = (event) => event.lengthComputable && progress(event.loaded);
    request.onload = () => resolve({ status: request.status, text: request.responseText });
    request.onerror = request.onabort = request.ontimeout = () => reject(new Refusal(0, 'err.network'));
    request.send(body);
  });
}

function token(): string {
  const numbers = crypto.getRandomValues(new Uint32Array(TOKEN_LENGTH));
  return Array.from(numbers, (number) => TOKEN_LETTERS[number % TOKEN_LETTERS.length]).join('');
}
