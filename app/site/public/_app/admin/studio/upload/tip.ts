// The tip on naming files. It stands open while the site has no songs, and comes as a dialog later.
import { html, type Markup } from '../../../../../../common/html.ts';
import { makeDialog, openDialog } from '../../../shared/dialogs.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { serviceOrigin } from '../../fixed.ts';
import { action } from '../../registry.ts';
import { tagCx, understood } from './names.ts';
import { tagRead } from './titletag.ts';

const GUIDE_FILE = '/dl/genre-guide.txt';
const GUIDE_PAGE = '/create-site/genre-guide';

export function tip(): Markup {
  // English pages have no language in their path; for 'ko' the guide is at
  // `/ko/create-site/genre-guide`.
  const language = TVR.lang === 'en' ? '' : `/${TVR.lang}`;
  return html`<h2 id="tip-title">${icon('tip', 'sic')}${t('studio.tip')}</h2>
    <p>${t('studio.tip_b')}</p>
    <ul class="stu-ex">${t('studio.tip_ex_code').split('\n').map(example)}</ul>
    <p class="muted">${t('studio.tip_more')}</p>
    <div class="stu-guide">
      <a class="btn small" href="${serviceOrigin()}${GUIDE_FILE}" target="_blank" rel="noopener noreferrer" download data-help="help.tracks.upguide_dl" data-help-after>${t('upguide.dl')} ↓</a>
      <a class="muted" href="${serviceOrigin()}${language}${GUIDE_PAGE}" target="_blank" rel="noopener noreferrer">${t('upguide.more')} ↗</a>
    </div>`;
}

/** A file's name, and what comes of it. */
function example(name: string): Markup {
  // The example goes through the same reader as a real upload, with this site's genres, moods and
  // languages, so the tip shows what the artist would get here.
  const { title, ...tag } = tagRead(name, tagCx());
  // The cut assumes that the name begins with the title exactly as read. "Midnight Rain(rb ns,ro
  // lo,en).wav" splits after "Rain"; an example with a track number in front would split in the
  // wrong place.
  return html`<li><code>${title}<i>${name.slice(title.length)}</i></code><span><b>${title}</b> <span class="muted">${understood(tag)}</span></span></li>`;
}

action('tip', (button) => {
  const dialog = makeDialog(
    'dialog stu-tip',
    html`${tip()}<div class="row end"><button type="button" class="btn primary" data-close autofocus>OK</button></div>`,
  );
  dialog.setAttribute('aria-labelledby', 'tip-title');
  // Removed on closing, as each click builds a new dialog and `tip-title` must not be on the page
  // twice because of old ones.
  dialog.addEventListener('close', () => dialog.remove());
  openDialog(dialog, button);
});
