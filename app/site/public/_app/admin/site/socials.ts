// The artist's pages elsewhere. A link is saved as soon as it is right; a wrong one stays in its field, with what is wrong
// about it, and the saved one goes on counting.
import { html, type Markup } from '../../../../../common/html.ts';
import { exampleOf, linkOn } from '../../../../../common/sociallink.ts';
import type { SocialLink } from '../../../../src/store/db-types.ts';
import { icon } from '../../shared/icons.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import type { SiteError } from '../../shared/tvr.ts';
import { renderCard } from '../frame.ts';
import { toast } from '../notices.ts';
import { action, card, change } from '../registry.ts';
import { loaded, S, type SocialNetwork } from '../state.ts';
import { moved, saveList } from './save.ts';

const SPRITE = '/_app/socials.svg';

type Change = (links: SocialLink[]) => SocialLink[];

/** What stands in a row and isn't saved. */
interface Draft {
  /**
   * Empty as long as no network has been chosen in a new row.
   */
  key: string;
  url: string;
  error?: string;
}

/** By the row's name: the network of its saved link, or `new` and a number. */
const drafts = new Map<string, Draft>();
/** On their way to the site, and shown already. */
const pending: Change[] = [];
/**
 * Goes up and never down, so the name of a row that is gone isn't given to another.
 */
let added = 0;

const networkOf = (key: string) => S.socials.find((network) => network.key === key);
const isBig = (key: string) => Boolean(networkOf(key)?.big);
/**
 * Replays the unanswered changes in their order on the list the site last gave. With a link saved
 * and its removal pending, the row is already gone.
 */
const links = () => pending.reduce((list, change) => change(list), loaded().site.socials);

function nameOf(network: SocialNetwork | undefined): string {
  const key = `social.${network?.key}`;
  // `t` gives back the key when it has no text for it. The network's own name serves then, and an
  // unknown network yields an empty string.
  const text = t(key);
  return text === key ? (network?.name ?? '') : text;
}

/** The rows of other networks by name: the saved ones, then the new ones. */
function moreRows(): string[] {
  // A draft of a saved link bears that link's name and so isn't listed twice. The rows from
  // `drafts` are just those that begin with `new`.
  const saved = links().flatMap(({ key }) => (isBig(key) ? [] : [key]));
  return [...saved, ...[...drafts.keys()].filter((name) => name.startsWith('new'))];
}

function rowOf(name: string): Draft {
  const saved = links().find(({ key }) => key === name);
  // What was typed goes before what is saved. A row with neither is empty and has its network set
  // only if its name is one.
  return drafts.get(name) ?? saved ?? { key: networkOf(name) ? name : '', url: '' };
}

card('site', {
  id: 'sns',
  at: 30,
  draw({ site }) {
    const more = moreRows();
    return html`
    <h2 data-help="help.site.sns">${t('sns.title')}</h2>
    <div>
      <p class="muted">${t('sns.help')}</p>
      <ol class="sns">${S.socials.filter(({ big }) => big).map(bigRow)}</ol>
      <h3 data-help="help.site.sns_more">${t('sns.more', { max: S.socialMax })}</h3>
      <ol class="sns" start="6">${more.map((name, i) => moreRow(name, i, more))}</ol>
      <div class="row">
        <button type="button" class="btn small" data-act="sns-add" data-help="help.site.sns_add" data-help-after ${more.length >= S.socialMax && html`disabled`}>${t('sns.add')}</button>
        ${site.socials.length > 0 && html`<a class="btn small plain" href="/#/links" target="_blank" rel="noopener" data-help="help.site.sns_view" data-help-after>${t('sns.view')} ↗</a>`}
      </div>
    </div>`;
  },
});

function bigRow(network: SocialNetwork): Markup {
  const row = rowOf(network.key);
  return html`<li class="${row.error && 'bad'}">${brand(network)}<b>${nameOf(network)}</b>${address(row, `snsb-${network.key}`, 'data-sns-big', network.key)}</li>`;
}

function moreRow(name: string, i: number, all: string[]): Markup {
  const row = rowOf(name);
  const id = `snsm-${name}`;
  // Networks in the other rows, drafts included, aren't offered again. The row's own stays in the
  // choice, or its select couldn't show it.
  const taken = all.filter((other) => other !== name).map((other) => rowOf(other).key);
  const free = S.socials.filter(({ big, key }) => !big && !taken.includes(key));
  const tool = (act: string, sign: string, label: string, isOff: boolean) =>
    html`<button type="button" class="icon" data-act="${act}" data-name="${name}" aria-label="${label}" title="${label}" ${isOff && html`disabled`}>${icon(sign, 'sic')}</button>`;
  // Links that aren't saved yet have no place among the others.
  const saved = all.filter((other) => !other.startsWith('new'));
  // A new row gets -1, which disables both arrows. Otherwise the first can't go up and the last
  // can't go down.
  const at = saved.indexOf(name);
  return html`<li class="${row.error && 'bad'}">${brand(networkOf(row.key))}
    <select id="${id}-k" data-sns-key="${name}" aria-label="${t('sns.choose')}"><option value="">${t('sns.choose')}</option>${free.map(
      (network) =>
        html`<option value="${network.key}" ${network.key === row.key && html`selected`}>${nameOf(network)}</option>`,
    )}</select>
    ${address(row, id, 'data-sns-more', name)}
    <span class="tools-r" ${i === 0 && html`data-help="help.site.sns_tools"`}>${tool('sns-up', 'arrow-up', t('album.up'), at <= 0)}${tool(
      'sns-down',
      'arrow-down',
      t('album.down'),
      at < 0 || at === saved.length - 1,
    )}${tool('sns-del', 'close', t('album.remove'), false)}</span></li>`;
}

function brand(network: SocialNetwork | undefined): Markup {
  return html`<svg class="soc" aria-hidden="true"><use href="${SPRITE}#${network?.icon ?? 'link'}"></use></svg>`;
}

function address({ key, url, error }: Draft, id: string, mark: string, name: string): Markup {
  const label = nameOf(networkOf(key)) || t('sns.choose');
  const fault = error && html`aria-invalid="true" aria-describedby="${id}-e"`;
  return html`<input type="url" id="${id}" ${mark === 'data-sns-big' ? html`data-sns-big="${name}"` : html`data-sns-more="${name}"`} value="${url}" maxlength="${S.socialMaxUrl}" placeholder="https://…" spellcheck="false" autocomplete="off" aria-label="${label}" ${!key && html`disabled`} ${fault}>${
    error && html`<p id="${id}-e" class="msg err" role="alert">${error}</p>`
  }`;
}

// None of these waits for the site: the artist goes on to the next row, and the saves follow one another.

change('[data-sns-big], [data-sns-more]', (input) => {
  const name = input.dataset['snsBig'] ?? input.dataset['snsMore']!;
  void snsChanged(name, { ...rowOf(name), url: input.value });
});

change<HTMLSelectElement>('[data-sns-key]', ({ dataset, value }) => {
  const name = dataset['snsKey']!;
  const { url } = rowOf(name);
  void snsChanged(name, { key: value, url });
});

async function snsChanged(name: string, { key, url: typed }: Draft): Promise<void> {
  const url = typed.trim();
  const saved = links().find((link) => link.key === name);
  const normal = linkOn(networkOf(key), url);
  // The draft is written before any of the branches, since `snsSave` picks it up from here to
  // restore it after a refusal. Something missing, be it network or address, isn't an error yet.
  drafts.set(name, { key, url, error: key && url && !normal ? errorOf(key, url) : undefined });
  if (!url && saved) {
    // Another address may follow.
    if (!isBig(name)) drafts.set(`new${++added}`, { key, url });
    return snsSave((list) => list.filter((link) => link.key !== name), name);
  }
  // Compares the normal form, so typing the saved address in another way sends nothing. Choosing
  // another network for the same row counts as a change.
  if (normal && (key !== saved?.key || normal !== saved.url)) {
    return snsSave((list) => withLink(list, name, { key, url: normal }), name);
  }
  // Nothing is to be saved here. A right address equals the saved one and an empty big row has
  // nothing to keep, so their drafts go; other rows keep theirs, with the error if there is one.
  if (normal || (!url && isBig(name))) drafts.delete(name);
  renderCard('sns');
}

/** In the place of the row's former link, or at the end. */
function withLink(list: SocialLink[], name: string, link: SocialLink): SocialLink[] {
  // Takes out another row's link to the same network, so that each network occurs once. With links
  // to A and B, turning row A into B first drops the old B and then puts the new one in A's place.
  const others = list.filter(({ key }) => key !== link.key || key === name);
  return others.some(({ key }) => key === name)
    ? others.map((other) => (other.key === name ? link : other))
    : [...others, link];
}

function errorOf(key: string, url: string): string {
  const network = networkOf(key)!;
  const name = nameOf(network);
  // Counts whole characters: an emoji made of two UTF-16 units is one here, but two in `length`.
  const isLong = [...url].length > S.socialMaxUrl;
  return isLong
    ? t('err.social.too_long', { name, max: S.socialMaxUrl })
    : t('err.social.url', { name, example: exampleOf(network) });
}

/** When the site refuses it, the row keeps what was typed and says why. */
async function snsSave(change: Change, name?: string): Promise<void> {
  const draft = name === undefined ? undefined : drafts.get(name);
  // The draft is set aside so that the row shows the pending change, without an old error, while
  // the site is answering.
  if (name) drafts.delete(name);
  pending.push(change);
  renderCard('sns');
  try {
    await saveList('socials', change);
    toast(t('sns.saved'));
  } catch (error) {
    // Moves and deletions give no name and have no row to explain the failure in, so their error
    // goes on to the caller.
    if (!name || !draft) throw error;
    drafts.set(name, { ...draft, error: TVR.errText(error instanceof Refusal ? error : (error as SiteError)) });
  } finally {
    // Comes after success and failure alike. The change is then either part of the loaded list or
    // dropped, and the rows fall back to what the site has.
    pending.splice(pending.indexOf(change), 1);
    renderCard('sns');
  }
}

action('sns-add', () => {
  const name = `new${++added}`;
  drafts.set(name, { key: '', url: '' });
  // The select has to be drawn before it can take the focus.
  renderCard('sns');
  document.getElementById(`snsm-${name}-k`)?.focus();
});

action('sns-del', async ({ dataset }) => {
  const name = dataset['name']!;
  drafts.delete(name);
  // A row that was never saved needs no request, just a new drawing.
  if (links().some(({ key }) => key === name)) await snsSave((list) => list.filter(({ key }) => key !== name));
  else renderCard('sns');
});

action('sns-up', ({ dataset }) => snsSave((list) => movedMore(list, dataset['name']!, -1)));
action('sns-down', ({ dataset }) => snsSave((list) => movedMore(list, dataset['name']!, 1)));

/** Changes places with its neighbour among the other networks. */
function movedMore(list: SocialLink[], name: string, by: 1 | -1): SocialLink[] {
  // The big networks are set aside and put first, so a link never changes places with one of them.
  // From big X, then A and B, moving B up gives X, B, A; at either end the order of the small ones
  // stays.
  const more = list.filter(({ key }) => !isBig(key));
  return [...list.filter(({ key }) => isBig(key)), ...moved(more, ({ key }) => key === name, by)];
}
