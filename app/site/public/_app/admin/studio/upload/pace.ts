// A song takes several changes of the site's database, which is one object in the bucket, and the bucket takes about one
// write a second to the same object. So a batch leaves that much time between them.

const WRITE_MS = 1000;

let lastWrite = Number.NEGATIVE_INFINITY;

/** Does what changes the database when its turn has come. `sendingMs` pass before the site gets to writing. */
export async function paced<T>(change: () => Promise<T>, sendingMs = 0): Promise<T> {
  const wait = lastWrite + WRITE_MS - sendingMs - performance.now();
  if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
  try {
    return await change();
  } finally {
    lastWrite = performance.now();
  }
}
