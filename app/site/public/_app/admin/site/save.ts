// Changes of the site's settings. They go out one after another, so that two quick ones never meet.
import { saveNext } from '../api.ts';
import { loaded, normSite, type Raw, type SiteSettings } from '../state.ts';

type Lists = Pick<SiteSettings, 'artists' | 'socials'>;

export async function saveSite(settings: object): Promise<void> {
  await send(() => settings);
}

/** A list goes to the site as a whole. If another window has changed it, the same change is made to that one. */
export async function saveList<K extends keyof Lists>(name: K, change: (list: Lists[K]) => Lists[K]): Promise<void> {
  await send(() => {
    const known = loaded().site[name];
    return { [name]: change(known), was: { [name]: known } };
  });
}

/** The list with one of it in its neighbour's place, if there is a neighbour. */
export function moved<T>(list: T[], isIt: (one: T) => boolean, by: 1 | -1): T[] {
  const at = list.findIndex(isIt);
  const neighbour = list[at + by];
  return at < 0 || neighbour === undefined ? list : list.with(at, neighbour).with(at + by, list[at]!);
}

/** What the site answers to a change of its settings or pictures. */
export function takeSite({ site }: Raw): void {
  loaded().site = normSite(site);
}

function send(body: () => object): Promise<Raw> {
  return saveNext('PUT', '/api/admin/site', body, takeSite);
}
