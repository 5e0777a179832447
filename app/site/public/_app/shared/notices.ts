// Short notices that go by themselves. Each page has its own place for them.

export interface Notices {
  /** Takes the place of the notice before. */
  show(text: string, className: string, ms: number): void;
  clear(): void;
}

/** `find` gives the element they are shown in, if the page has one. */
export function noticesIn(find: () => HTMLElement | null | undefined): Notices {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shown = '';
  const clear = () => {
    clearTimeout(timer);
    const place = find();
    if (!place || !shown) return;
    place.classList.remove(shown);
    place.textContent = shown = '';
  };
  return {
    clear,
    show(text, className, ms) {
      const place = find();
      if (!place) return;
      clear();
      place.textContent = text;
      // Only after the browser has seen the element without the class does its animation start anew.
      void place.offsetWidth;
      place.classList.add(className);
      shown = className;
      timer = setTimeout(clear, ms);
    },
  };
}
