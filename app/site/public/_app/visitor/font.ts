// The font that the skins are made for. Apple's devices have one of their own that suits as well.
import { page } from './page.ts';

const SHEET = '/_app/fonts/pretendard-1.3.9/pretendard.css';
const APPLE = /Mac|iPhone|iPad|iPod/;

/** Loads the font where the skin names it. The browser then fetches only the characters that the page shows. */
export function loadFont(): void {
  if (APPLE.test(navigator.platform) || document.getElementById('tvr-font')) return;
  if (!/pretendard/i.test(getComputedStyle(document.body).fontFamily)) return;
  const link = document.createElement('link');
  link.id = 'tvr-font';
  link.rel = 'stylesheet';
  link.href = page.origin + SHEET;
  document.head.append(link);
}
