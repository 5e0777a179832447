// Fetches a large file to the disk and reads its digest on the way.
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { net } from 'electron';
import { USER_AGENT } from '../base/http.ts';
import { isRecent } from '../base/memo.ts';

const TELL_EVERY_MS = 120;
/** For a file whose size nobody has told. */
const MOST_BYTES = 2 ** 30;

export type Download = {
  done: Promise<{ size: number; sha256: string }>;
  /** Ends it with the error "cancel". */
  cancel(): void;
};

/** A download that fails leaves no file. `size` is what the file may have at most, 0 when that isn't known. */
export function downloadTo(
  url: string,
  file: string,
  size: number,
  tell: (got: number, total: number) => void,
): Download {
  let cancel = () => {};
  const done = new Promise<{ size: number; sha256: string }>((resolve, reject) => {
    const call = net.request({ url, redirect: 'follow', credentials: 'omit', cache: 'no-store' });
    const out = createWriteStream(file);
    const hash = createHash('sha256');
    let got = 0;
    let told = 0;
    let over = false;
    const fail = (error: Error) => {
      if (over) return;
      over = true;
      call.abort();
      out.once('close', () => {
        rmSync(file, { force: true });
        reject(error);
      });
      out.destroy();
    };
    cancel = () => fail(new Error('cancel'));
    out.on('error', fail);
    call.on('error', fail);
    call.on('response', (answer) => {
      if (answer.statusCode !== 200) return fail(new Error(`http ${answer.statusCode}`));
      const total = Number(answer.headers['content-length']) || size;
      answer.on('error', fail);
      answer.on('aborted', () => fail(new Error('aborted')));
      answer.on('data', (chunk) => {
        if (over) return;
        out.write(chunk);
        hash.update(chunk);
        got += chunk.length;
        if (got > (size || MOST_BYTES)) return fail(new Error('size'));
        if (isRecent(told, TELL_EVERY_MS)) return;
        told = Date.now();
        tell(got, total);
      });
      answer.on('end', () => {
        if (over) return;
        tell(got, total);
        out.end(() => {
          if (over) return;
          over = true;
          resolve({ size: got, sha256: hash.digest('hex') });
        });
      });
    });
    call.setHeader('User-Agent', USER_AGENT);
    call.end();
  });
  return { done, cancel: () => cancel() };
}

/** The digest of a file, or nothing when it can't be read. */
export async function sha256File(file: string): Promise<string> {
  const hash = createHash('sha256');
  try {
    await pipeline(createReadStream(file), hash);
    return hash.digest('hex');
  } catch {
    return '';
  }
}
