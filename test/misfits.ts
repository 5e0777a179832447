// Finds the texts on a page that don't fit their place, in the languages that need the most room.
import { readFileSync } from 'node:fs';
import type { Page, ViewportSize } from 'playwright-core';

/** Long words, wide letters, high letters. */
export const LANGUAGES = ['de', 'ru', 'ja', 'th', 'hi'];
export const WIDE = { width: 1440, height: 900 };
export const LEAST = { width: 980, height: 640 };
export const PHONE = { width: 390, height: 844 };

/** The program's own texts, from the folders below `app`. */
export const textsOf = (language: string, folders: string[]) =>
  folders.flatMap((folder) => {
    const file = new URL(`../app/${folder}/${language}.json`, import.meta.url);
    return Object.values<string>(JSON.parse(readFileSync(file, 'utf8')));
  });

/**
 * The misfits of a screen in windows of these sizes. The program's own `texts` are never shortened; what people have written
 * may be.
 */
export async function misfits(page: Page, screen: string, texts: string[], sizes: ViewportSize[]): Promise<string[]> {
  const faults: string[] = [];
  // The size that the window has comes first: another one means drawing everything again.
  const isNow = ({ width }: ViewportSize) => width === page.viewportSize()?.width;
  for (const size of [...sizes.filter(isNow), ...sizes.filter((one) => !isNow(one))]) {
    await page.setViewportSize(size);
    // What has just changed may take a frame to find its place.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
    faults.push(...(await page.evaluate(find, texts)).map((fault) => `${screen}, ${size.width} px: ${fault}`));
  }
  return faults;
}

type Seen = { element: Element; box: DOMRect; name: string };

function find(texts: string[]): string[] {
  const own = new Set(texts);
  const words = /[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Devanagari}]{2,}/gu;
  const faults = new Set<string>();
  const seen: Seen[] = [];

  const { scrollWidth, clientWidth } = document.documentElement;
  if (scrollWidth > clientWidth) faults.add(`the page is ${scrollWidth - clientWidth} px too wide`);

  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const node = nodes.currentNode;
    const text = node.textContent!.trim();
    const element = node.parentElement!;
    // Some texts are for screen readers alone.
    if (!text || element.closest('script, style, option, svg, .unseen, .sg')) continue;
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
    const range = document.createRange();
    range.selectNodeContents(node);
    const box = range.getBoundingClientRect();
    if (!box.width) continue;
    const name = `"${text.slice(0, 60)}" in ${element.localName}.${element.className}`;
    const mayBreak = range.getClientRects().length === 1 || element.matches('code');
    for (const word of mayBreak ? [] : node.textContent!.matchAll(words)) {
      range.setStart(node, word.index);
      range.setEnd(node, word.index + word[0].length);
      const lines = new Set([...range.getClientRects()].map(({ top }) => Math.round(top)));
      if (lines.size > 1) faults.add(`"${word[0]}" is broken: ${name}`);
    }
    if (isInside(element, box, own.has(text), (fault) => faults.add(`${fault}: ${name}`))) {
      seen.push({ element, box, name });
    }
  }
  for (const [i, one] of seen.entries()) {
    const other = seen.slice(i + 1).find((later) => overlap(one, later));
    if (other) faults.add(`over each other: ${one.name}, ${other.name}`);
  }
  return [...faults];

  /** Whether the text can be seen now. Reports when something cuts it off, or when it leaves its button. */
  function isInside(element: Element, box: DOMRect, isOwn: boolean, report: (fault: string) => void): boolean {
    for (let at: Element | null = element; at && at !== document.body; at = at.parentElement) {
      const { overflowX, overflowY, textOverflow, webkitLineClamp } = getComputedStyle(at);
      const place = at.getBoundingClientRect();
      const across = Math.round(Math.max(box.right - place.right, place.left - box.left));
      const down = Math.round(Math.max(box.bottom - place.bottom, place.top - box.top));
      // One can scroll there.
      if (/auto|scroll/.test(overflowX + overflowY)) return across < box.width && down < box.height;
      const mayShorten = !isOwn && (textOverflow === 'ellipsis' || webkitLineClamp !== 'none');
      if (overflowX !== 'visible' && across > 1) {
        if (!mayShorten) report(`cut off by ${across} px`);
        return false;
      }
      if (overflowY !== 'visible' && down > 3) {
        // What is left out as a whole isn't missed.
        if (!mayShorten && down < box.height) report(`cut off below by ${down} px`);
        return false;
      }
      if (at.matches('button, .btn, .chip') && across > 1) report(`runs out by ${across} px`);
    }
    return true;
  }

  function overlap(one: Seen, other: Seen): boolean {
    if (one.element.contains(other.element) || other.element.contains(one.element)) return false;
    const left = Math.max(one.box.left, other.box.left);
    const top = Math.max(one.box.top, other.box.top);
    const width = Math.min(one.box.right, other.box.right) - left;
    const height = Math.min(one.box.bottom, other.box.bottom) - top;
    if (width < 2 || height < 6) return false;
    // Where one lies in a window above the other, only that one is seen.
    const upper = document.elementFromPoint(left + width / 2, top + height / 2);
    return [one, other].every(({ element }) => upper && (element.contains(upper) || upper.contains(element)));
  }
}
