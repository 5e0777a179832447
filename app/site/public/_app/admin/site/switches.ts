// What visitors see of the site, one switch a card. A switch saves at once.
import { html, type Insertable, type Markup } from '../../../../../common/html.ts';
import { icon } from '../../shared/icons.ts';
import { t } from '../../shared/texts.ts';
import { api } from '../api.ts';
import { renderCard } from '../frame.ts';
import { toast } from '../notices.ts';
import { atStart, card, change } from '../registry.ts';
import { type AdminState, S, type SiteSettings } from '../state.ts';
import { saveSite } from './save.ts';

/** How often the songs were played, as the site counts it. */
interface Plays {
  /** Whether the site can count. */
  on: boolean;
  likes?: boolean;
  /** By song: in all, in the last seven days, today. */
  plays?: Record<string, [all: number, week: number, today: number]>;
}

declare module '../state.ts' {
  interface Kept {
    plays?: Plays;
  }
}

/** By the beginning of their texts: the name in a request, and how the site says that it is on. */
const SWITCHES = {
  plays: { setting: 'plays_pub', isOn: (site) => site.plays_pub === true },
  likes: { setting: 'likes', isOn: (site) => !site.likes_off },
  add: { setting: 'add', isOn: (site) => !site.add_off },
  games: { setting: 'games', isOn: (site) => !site.games_off },
  seo: { setting: 'search', isOn: (site) => !site.search_off },
} satisfies Record<string, { setting: string; isOn: (site: SiteSettings) => boolean }>;

type Id = keyof typeof SWITCHES;

/** The switch with what it means. */
export function switchFor(id: Id, site: SiteSettings): Markup {
  return html`<div>
    <label class="switch"><input type="checkbox" data-switch="${id}" ${SWITCHES[id].isOn(site) && html`checked`}><span data-help="help.site.${id}_switch">${named(t(`${id}.card.switch`))}</span></label>
    ${muted(`${id}.card.help`)}
  </div>`;
}

/** The sign of the games is drawn like all others. */
function named(text: string): Insertable {
  const [before, after] = text.split('🎮');
  return after === undefined ? text : html`${before}${icon('game', 'sic')}${after}`;
}

change('[data-switch]', async ({ dataset, checked }) => {
  const id = dataset['switch'] as Id;
  await saveSite({ [SWITCHES[id].setting]: checked });
  toast(t(`${id}.saved_${checked ? 'on' : 'off'}`));
  renderCard(id);
});

function muted(key: string): Markup {
  return html`<p class="muted">${t(key)}</p>`;
}

function switchCard(id: Id, at: number, content: (state: AdminState) => Insertable): void {
  card('site', {
    id,
    at,
    draw: (state) =>
      html`<h2 data-help="help.site.${id}">${t(`${id}.card.title`)}</h2><div class="stack">${content(state)}</div>`,
  });
}

switchCard('plays', 40, ({ site }) => {
  if (!S.plays?.on) return muted(S.plays ? 'plays.card.off' : 'admin.loading');
  return [switchFor('plays', site), muted('plays.card.when'), muted('plays.card.admin_view')];
});
switchCard('likes', 50, ({ site }) => [
  switchFor('likes', site),
  S.plays?.likes === false && muted('likes.card.need_stats'),
]);
switchCard('add', 60, ({ site, tvr }) => [switchFor('add', site), !tvr.site_id && muted('add.card.need_tvr')]);
switchCard('games', 70, ({ site, games }) => [switchFor('games', site), !games && muted('games.card.no_server')]);

async function loadPlays(): Promise<void> {
  // A site that counts nothing has no such address.
  S.plays = await api<Plays>('GET', '/api/admin/plays').catch(() => ({ on: false, likes: false }));
  renderCard('plays');
  renderCard('likes');
}

TVR.admin.loadPlays = loadPlays;
atStart(loadPlays);
