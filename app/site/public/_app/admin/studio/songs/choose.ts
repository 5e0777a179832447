// Genres, moods and languages are chosen from chips. Leaving the box saves them for its songs.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { reload } from '../../api.ts';
import { render } from '../../frame.ts';
import { gName, langLabel, langName, moodMax, moodName } from '../../lists.ts';
import { toast } from '../../notices.ts';
import { action, onEvent } from '../../registry.ts';
import { moodField, S, type Song, trackById } from '../../state.ts';
import { withFocusKept } from '../../typing.ts';
import { openPop } from './popover.ts';
import { change, onTopOf, patchTrack } from './save.ts';
import { oneByOne } from './together.ts';

/**
 * The main genre counts, too, which leaves room for two details.
 */
const GENRES_MAX = 3;
const LANGS_MAX = 2;
/** Instrumental: no other language goes with it. */
const NO_WORDS = 'zxx';

/**
 * What differs between genre, mood and language. `choose`, `toggle` and `save` work with any of
 * them through these members, so another kind needs an entry in `KINDS` and its actions, but no
 * change there.
 */
interface Kind {
  className: string;
  of(song: Song): string[];
  /** What the choice starts from, where that isn't what the song has. */
  start?(stored: string[]): string[];
  draw(chosen: string[]): Markup;
  body(chosen: string[]): Record<string, unknown>;
  /** The request that changes many songs at once, where the site has one. */
  bulk?(chosen: string[]): [path: string, body: object];
}

/**
 * An empty choice is sent as null instead of an empty list.
 */
const orNull = (keys: string[]) => (keys.length > 0 ? keys : null);

/**
 * `satisfies` checks the entries but keeps their names as literal types, which `choose` takes its
 * `name` from.
 */
const KINDS = {
  genre: {
    className: 'stu-pop-g',
    of: ({ genres }) => genres,
    start(stored) {
      const main = mainOf(stored[0]);
      // The main genre has to stand first, since `draw` and `save` read it from there. Stored
      // details a, b and c of a main genre m become m, a, b: m is put in front and the fourth
      // falls off. A main genre that is stored already isn't doubled.
      return [main, ...stored.filter((key) => key !== main)].slice(0, GENRES_MAX);
    },
    // The first key is the main genre and the rest are its details. Only the details of that main
    // genre are offered.
    draw([main = '', ...more]) {
      const subs = S.gIdx?.[main]?.subs ?? [];
      return html`<h3>${t('studio.genre')}</h3>
        <div class="chips">${S.mains.map((key) => chip('g-main', key, gName(key), key === main))}</div>
        <h3>${t('studio.sub_more')}</h3>
        <div class="chips">${
          subs.length > 0
            ? subs.map((key) => chip('g-sub', key, gName(key), more.includes(key)))
            : html`<span class="muted">—</span>`
        }</div>`;
    },
    body: (genres) => ({ genres }),
  },
  mood: {
    className: 'stu-pop-g',
    of: moodsOf,
    draw: (chosen) => html`<h3>${t('studio.mood')} <span>≤ ${moodMax()}</span></h3>
      <div class="chips">${moodField()?.options?.map(({ key }) => chip('m-opt', key, moodName(key), chosen.includes(key)))}</div>`,
    body: (moods) => ({ ext: { mood: orNull(moods) } }),
    bulk: (moods) => ['ext', { key: 'mood', value: orNull(moods) }],
  },
  lang: {
    className: 'stu-pop-g stu-pop-l',
    of: ({ langs }) => langs ?? [],
    draw: (chosen) => html`<h3>${t('studio.lang')} <span>≤ ${LANGS_MAX}</span></h3>
      <label class="stu-find">${icon('search', 'sic')}<input type="search" id="lq" aria-label="${t('studio.lang')}" placeholder="${t('studio.lang')}" autocomplete="off" spellcheck="false"></label>
      <div class="chips scroll">${S.songLangs.map(({ code }) => chip('l-opt', code, langName(code), chosen.includes(code)))}</div>`,
    body: (langs) => ({ langs: orNull(langs) }),
    bulk: (langs) => ['langs', { langs: orNull(langs) }],
  },
} satisfies Record<string, Kind>;

/** The open choice. */
let choice: { kind: Kind; ids: string[]; before: string[]; chosen: string[]; box: HTMLElement } | undefined;

/**
 * Anything but a list, also a missing value, counts as no moods.
 */
export function moodsOf({ ext }: Song): string[] {
  return Array.isArray(ext['mood']) ? (ext['mood'] as string[]) : [];
}

/**
 * A detail leads to its main genre. A key that the index doesn't know, or none at all, gives the
 * first main genre, so that a song without genres starts with one.
 */
function mainOf(key = ''): string {
  return S.gIdx?.[key]?.main ?? S.mains[0] ?? '';
}

function chip(act: string, key: string, label: string, isOn: boolean): Markup {
  return html`<button type="button" class="chip ${isOn && 'on'}" data-act="${act}" data-id="${key}" aria-pressed="${String(isOn)}">${label}</button>`;
}

/** The first song says what the choice starts from. */
export function choose(control: HTMLElement, name: keyof typeof KINDS, ids: string[]): void {
  const kind: Kind = KINDS[name];
  const song = trackById(ids[0]!);
  if (!song) return;
  const stored = kind.of(song);
  const chosen = kind.start?.(stored) ?? stored;
  // A single song is compared with what it has stored, so a genre list that `start` has put in
  // order is saved even if nothing was pressed. For several songs an untouched box must save
  // nothing, or the first song's values would spread to the others.
  const next = { kind, ids, before: ids.length === 1 ? stored : chosen, chosen };
  // `next` is the very object that becomes `choice`, so the presses that replace `choice.chosen`
  // are seen when the box closes and `save` runs. A copy here would save the starting values.
  const box = openPop(control, kind.draw(chosen), { className: kind.className, save: () => save(next) });
  if (box) choice = Object.assign(next, { box });
}

for (const name of ['genre', 'mood', 'lang'] as const) {
  action(name, (control) => choose(control, name, [control.dataset['id']!]));
}

action('g-main', ({ dataset }) => {
  // Another main genre drops the details of the old one and needs new chips for its own. Pressing
  // the current one again must not do that, so it ends here.
  if (!choice || choice.chosen[0] === dataset['id']) return;
  choice.chosen = [dataset['id']!];
  const { box, kind, chosen } = choice;
  withFocusKept(box, () => {
    box.innerHTML = kind.draw(chosen).text;
  });
});

action('g-sub', ({ dataset }) => toggle(dataset['id']!, GENRES_MAX, 'studio.max3'));
// Without a text for a full choice, a further mood is simply not taken.
action('m-opt', ({ dataset }) => toggle(dataset['id']!, moodMax()));
action('l-opt', ({ dataset }) => {
  const code = dataset['id']!;
  // Runs only for a code about to be added. With en and de chosen, zxx empties the list and
  // `toggle` leaves zxx alone in it; with zxx chosen, en takes its place. Clearing first also
  // makes room below the limit.
  if (choice && !choice.chosen.includes(code)) {
    choice.chosen = code === NO_WORDS ? [] : choice.chosen.filter((other) => other !== NO_WORDS);
  }
  toggle(code, LANGS_MAX, 'studio.max2');
});

function toggle(key: string, max: number, full?: string): void {
  if (!choice) return;
  const { chosen, box } = choice;
  if (chosen.includes(key)) choice.chosen = chosen.filter((other) => other !== key);
  else if (chosen.length < max) choice.chosen = [...chosen, key];
  else if (full) toast(t(full));
  // The chips are changed where they stand instead of drawn again, so the focus, the scroll
  // position and the search for a language stay as they are.
  for (const one of box.querySelectorAll<HTMLElement>('.chip')) {
    const isOn = choice.chosen.includes(one.dataset['id']!);
    one.classList.toggle('on', isOn);
    one.ariaPressed = String(isOn);
  }
}

onEvent<HTMLInputElement>('input', '#lq', ({ value, parentElement }) => {
  const wanted = value.trim().toLowerCase();
  // From the field through its label up to the box. Chips are only hidden, so a language that
  // doesn't match stays chosen, and an empty search shows them all.
  for (const one of parentElement!.parentElement!.querySelectorAll<HTMLElement>('.chip')) {
    const code = one.dataset['id']!;
    one.hidden = !`${langName(code)} ${langLabel(code)} ${code}`.toLowerCase().includes(wanted);
  }
});

async function save({ kind, ids, before, chosen }: Omit<NonNullable<typeof choice>, 'box'>): Promise<void> {
  // The order counts: a key that was taken out and chosen again moves to the end, and that is
  // saved as a change.
  if (String(before) === String(chosen)) return;
  const [only, ...others] = ids;
  if (others.length === 0) {
    // With another main genre its details are others, too.
    const isNew = kind.start && chosen[0] !== before[0];
    try {
      // The body is worked out from the song that `patchTrack` hands over, not from the one the
      // box was opened with. `was` tells in the same form what that song had.
      await patchTrack(only!, (song) => {
        const now = kind.of(song);
        return { ...kind.body(isNew ? chosen : onTopOf(now, before, chosen)), was: kind.body(now) };
      });
      render();
    } catch (error) {
      // With what another window has added it may be too many. Then the artist sees them all.
      await reload();
      // Passed on to the pop-up's own handling, which shows the error and keeps the save for after
      // the login if the session has ended.
      throw error;
    }
  } else if (kind.bulk) {
    const [path, body] = kind.bulk(chosen);
    // One song that is gone stops them all. Then the list shows which are left, and the next try goes well.
    await change('POST', `/api/admin/${path}`, { track_ids: ids, ...body }).finally(reload);
  } else {
    // Genres come this way, the one kind without a request for many songs.
    await oneByOne(ids, (id) => patchTrack(id, kind.body(chosen)));
  }
  toast(t('studio.saved'));
}
