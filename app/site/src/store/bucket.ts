// The platform's storage refuses more than about one write a second to the same key, and the site's database is one
// object. A write that was refused for this alone is repeated after a pause, so that quick changes only take longer.
import { type Bucket, sleep } from '../common.ts';

const TOO_MANY_WRITES = '(10058)';
const TRIES = 6;
const PAUSE_MS = 500;

type Put = (...given: Parameters<Bucket['put']>) => Promise<R2Object | null>;

const patientOnes = new WeakMap<Bucket, Bucket>();

export function patient(bucket: Bucket): Bucket {
  let made = patientOnes.get(bucket);
  if (!made) {
    made = new Proxy(bucket, {
      get(target, name) {
        const value = Reflect.get(target, name);
        if (typeof value !== 'function') return value;
        return name === 'put' ? patientPut(value.bind(target)) : value.bind(target);
      },
    });
    patientOnes.set(bucket, made);
  }
  return made;
}

function patientPut(put: Put): Put {
  return async (key, value, options) => {
    for (let left = TRIES - 1; ; left--) {
      try {
        return await put(key, value, options);
      } catch (error) {
        // A stream is used up after the first try.
        const worthIt = left > 0 && !(value instanceof ReadableStream) && String(error).includes(TOO_MANY_WRITES);
        if (!worthIt) throw error;
        await sleep(PAUSE_MS);
      }
    }
  };
}
