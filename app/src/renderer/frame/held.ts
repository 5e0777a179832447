// A view that an earlier run has drawn can be pressed before the catalog is there. What its last click was for is done
// when the view has been drawn anew.
import { nameOf, successor } from './put.ts';

/** Holds the clicks in the element back. The answer lets the last one go. */
export function holdClicks(root: HTMLElement): () => void {
  let held: ReturnType<typeof nameOf> | undefined;
  const hold = (event: MouseEvent) => {
    if (!(event.target instanceof Element) || !root.contains(event.target)) return;
    event.stopPropagation();
    const said = event.target.closest<HTMLElement>('[data-open], [data-play], [data-qid], [data-like], [data-add]');
    held = said ? nameOf(said) : undefined;
  };
  addEventListener('click', hold, true);
  return () => {
    removeEventListener('click', hold, true);
    if (held) successor(root, held)?.click();
  };
}
