// The look of the service's few web pages.
import { html, type Insertable } from '../../app/common/html.ts';
import type { Reply } from './loopback.ts';

/**
 * The classes quiet, wrong and button are for the content that callers hand to page; the frame
 * itself uses none of them.
 */
const STYLE = `
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #0b0b0e; color: #f4f4f7;
    font: 15px/1.5 Pretendard, system-ui, sans-serif }
  main { width: min(400px, 100vw - 48px); padding: 40px 0 }
  h1 { margin: 0 0 8px; font-size: 28px; line-height: 1.2; letter-spacing: -.02em }
  p { margin: 0 0 24px; color: #a5a5b2 }
  form { display: grid; gap: 12px; margin: 0 0 12px }
  label { display: grid; gap: 6px; color: #a5a5b2; font-size: 13px }
  input { padding: 12px 14px; border: 1px solid #2c2c35; border-radius: 10px; background: #16161b; color: inherit; font: inherit }
  input:focus-visible, button:focus-visible, a:focus-visible { outline: 2px solid #f2a07b; outline-offset: 2px }
  button, .button { display: block; padding: 12px 20px; border: 0; border-radius: 999px; background: #f2a07b; color: #17110e;
    font: inherit; font-weight: 600; text-align: center; text-decoration: none; cursor: pointer }
  .quiet { background: #22222a; color: #f4f4f7 }
  .wrong { color: #ff9b8f }
  a { color: #f4f4f7 }
  ul { margin: 0 0 24px; padding: 0; list-style: none }
  li { display: flex; justify-content: space-between; gap: 16px; padding: 10px 0; border-bottom: 1px solid #1e1e25 }
  li span { color: #a5a5b2 }`;

/**
 * Puts the title in both the tab and the heading, the text below it, and then the content in the
 * order given.
 */
export function page(title: string, text: string, ...content: Insertable[]): Reply {
  const body = html`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title} · Tavrin</title><link rel="stylesheet" href="/assets/page.css"></head>
<body><main><h1>${title}</h1><p>${text}</p>${content}</main></body></html>`;
  // With no-store the browser asks again at each visit, so a page made for one login state isn't
  // shown from its cache after that has changed.
  return { body: body.text, headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' } };
}

/**
 * Has to answer at /assets/page.css, the address that page links to.
 */
export function styleSheet(): Reply {
  return { body: STYLE, headers: { 'content-type': 'text/css; charset=utf-8' } };
}

/**
 * A 303 makes the browser fetch the target with GET, even after a posted form. The extra headers
 * can carry a set-cookie; they are spread last, so a location among them would win.
 */
export function redirect(to: string, headers: Record<string, string> = {}): Reply {
  return { status: 303, headers: { location: to, ...headers } };
}
