/*
 * Renders one template that mixes an attribute, a nested list and empty values, and compares the
 * whole string.
 */
import { expect, test } from 'vitest';
import { html } from './html.ts';

test('values are escaped, markup and lists of markup are not', () => {
  const songs = ['<img onerror=x>', 'A & "B"', "it's"];
  // `0` is printed, while `null` and `false` vanish.
  expect(String(html`<ul title="${songs[1]}">${songs.map((s) => html`<li>${s}</li>`)}${null}${false}${0}</ul>`)).toBe(
    '<ul title="A &amp; &quot;B&quot;"><li>&lt;img onerror=x&gt;</li><li>A &amp; &quot;B&quot;</li><li>it&#39;s</li>0</ul>',
  );
});
