/// <reference types="node" />
// What somebody with weak eyes or without a mouse would stumble over on a page: `expect(await faultsOf(page)).toEqual([])`.
import type { Page } from 'playwright-core';

/**
 * Passed into the page as an argument, because the code that runs there can't reach this module's
 * constants.
 */
const LEAST_CONTRAST = 4.5;
const CONTROLS = /^(button|link|textbox|checkbox|radio|combobox|listbox|slider|switch|searchbox|spinbutton|dialog)$/;

/** Controls without a name, and text that is too faint for its ground. Text over pictures is left out. */
export async function faultsOf(page: Page): Promise<string[]> {
  const devtools = await page.context().newCDPSession(page);
  const { nodes } = await devtools.send('Accessibility.getFullAXTree');
  await devtools.detach();
  // A node without a role gives `undefined`, which the pattern doesn't match. A name made of
  // spaces counts as none.
  const nameless = nodes
    .filter(({ ignored, role, name }) => !ignored && CONTROLS.test(role?.value) && !name?.value?.trim())
    .map(({ role }) => `a ${role!.value} without a name`);
  // The function is sent to the page as text, so it may use only its argument, its own variables
  // and what the browser offers.
  return [...nameless, ...(await page.evaluate(faintTexts, LEAST_CONTRAST))];
}

function faintTexts(least: number): string[] {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 1;
  // A single pixel does the colour work: the browser reads whatever notation the style has and
  // blends translucent layers itself.
  const pen = canvas.getContext('2d', { willReadFrequently: true })!;
  /** The colour that comes of layers of paint, as its brightness. */
  const brightness = (layers: string[]) => {
    // Without this, what was painted for the text before would shine through a translucent layer.
    pen.clearRect(0, 0, 1, 1);
    for (const layer of layers) {
      pen.fillStyle = layer;
      pen.fillRect(0, 0, 1, 1);
    }
    const [r, g, b] = [...pen.getImageData(0, 0, 1, 1).data].map((value) => {
      const part = value / 255;
      // Undoes the sRGB curve, since the weights below hold for linear light only.
      return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
  };
  const faults: string[] = [];
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const element = texts.currentNode.parentElement!;
    const text = texts.currentNode.textContent!.trim();
    const isOff = element.closest(':disabled, [aria-busy=true], script, style, option');
    if (!text || isOff || !element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true })) continue;
    const grounds: string[] = [];
    let isOnPicture = false;
    for (let at: Element | null = element; at; at = at.parentElement) {
      const style = getComputedStyle(at);
      // The walk goes from the text outwards, but paint goes on from the outside in, so each
      // further ancestor is put in front.
      grounds.unshift(style.backgroundColor);
      isOnPicture ||= style.backgroundImage !== 'none' && !at.matches('select');
    }
    if (isOnPicture) continue;
    const ground = brightness(grounds);
    const ink = brightness([...grounds, getComputedStyle(element).color]);
    // Black on white gives (1 + 0.05) / (0 + 0.05) = 21, and equal colours give 1, whichever of
    // the two is lighter.
    const contrast = (Math.max(ink, ground) + 0.05) / (Math.min(ink, ground) + 0.05);
    // The unrounded ratio is compared, so 4.46 is a fault although it is reported as 4.5.
    if (contrast < least) faults.push(`${contrast.toFixed(1)}: ${text.slice(0, 60)}`);
  }
  return faults;
}
