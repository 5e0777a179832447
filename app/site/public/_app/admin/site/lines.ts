// Small pieces of text that the cards have in common.
import { esc, html, type Markup, trusted } from '../../../../../common/html.ts';

type Tone = 'ok' | 'err' | 'muted';

const said = new Map<string, { text: string; tone: Tone }>();

/** A line that says how the last thing went. It outlives the drawing of its card. */
export function line(id: string, otherwise = ''): Markup {
  const { text, tone } = said.get(id) ?? { text: otherwise, tone: 'muted' };
  return html`<p id="${id}" class="msg ${tone}" role="status">${text}</p>`;
}

export function say(id: string, text: string, tone: Tone = 'ok'): void {
  said.set(id, { text, tone });
  const element = document.getElementById(id);
  if (!element) return;
  element.className = `msg ${tone}`;
  element.textContent = text;
}

/** Texts of guides: `**bold**`, and `[[the label of a button]]` on somebody else's page. */
export function rich(text: string): Markup {
  return trusted(
    esc(text)
      .replace(/\*\*(.+?)\*\*/g, '<b>$1</b>')
      .replace(/\[\[(.+?)\]\]/g, '<b class="ui">$1</b>'),
  );
}

/** A link that opens in a tab of its own, and tells that page nothing. */
export function outside(url: string, text: string, help?: string): Markup {
  return html`<a class="btn small" href="${url}" target="_blank" rel="noopener noreferrer" ${help && html`data-help="${help}" data-help-after`}>${text} ↗</a>`;
}
