// What is worked out from the catalog alone is worked out once for every snapshot, when somebody first asks for it.
import { S } from '../frame/state.ts';

export function perCatalog<T>(make: () => T): () => T {
  let of: typeof S.snap | undefined;
  let value: T;
  return () => {
    if (of !== S.snap) {
      value = make();
      of = S.snap;
    }
    return value;
  };
}
