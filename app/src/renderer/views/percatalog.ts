// What is worked out from the catalog alone is worked out once for every snapshot, when somebody first asks for it.
import { atOnce, type Work } from '../frame/pieces.ts';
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

/** The same for what takes long: `inPieces(value.ahead())` has it ready before anybody asks. */
export function perCatalogWork<T>(make: () => Work<T>): { (): T; ahead(): Work<void> } {
  let of: typeof S.snap | undefined;
  let value: T;
  function* ahead(): Work<void> {
    const snapshot = S.snap;
    if (of === snapshot) return;
    const made = yield* make();
    if (S.snap !== snapshot) return;
    value = made;
    of = snapshot;
  }
  const get = () => {
    atOnce(ahead());
    return value;
  };
  return Object.assign(get, { ahead });
}
