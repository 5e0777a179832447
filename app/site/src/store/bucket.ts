// The platform's storage refuses more than about one write a second to the same key, and the site's database is one
// object. A write that was refused for this alone is repeated after a pause, so that quick changes only take longer.
import type { Bucket } from '../common/env.ts';
import { sleep } from '../common/time.ts';

const TOO_MANY_WRITES = '(10058)';
const TRIES = 6;
const PAUSE_MS = 500;

const patientOnes = new WeakMap<Bucket, Bucket>();

export function patient(bucket: Bucket): Bucket {
  let made = patientOnes.get(bucket);
  if (!made) {
    made = new Proxy(bucket, {
      get(target, name) {
        const value = Reflect.get(target, name);
        if (typeof value !== 'function') return value;
        return name === 'put' || name === 'delete' ? repeated(value.bind(target)) : value.bind(target);
      },
    });
    patientOnes.set(bucket, made);
  }
  return made;
}

function repeated<Given extends unknown[], T>(write: (...given: Given) => Promise<T>): (...given: Given) => Promise<T> {
  return async (...given) => {
    for (let left = TRIES - 1; ; left--) {
      try {
        return await write(...given);
      } catch (error) {
        // A stream is used up after the first try.
        const isWhole = !given.some((value) => value instanceof ReadableStream);
        if (left === 0 || !isWhole || !String(error).includes(TOO_MANY_WRITES)) throw error;
        await sleep(PAUSE_MS);
      }
    }
  };
}
