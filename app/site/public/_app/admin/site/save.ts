// Changes of the site's settings. They go out one after another, so that two quick ones never meet.
import type { Content } from '../api.ts';
import { api, saveNext } from '../api.ts';
import { loaded, normSite, type Raw, type SiteSettings } from '../state.ts';

type Lists = Pick<SiteSettings, 'artists' | 'socials'>;

export async function saveSite(settings: object): Promise<void> {
  await send(() => settings);
}

/**
 * A list goes to the site as a whole. So the change is made on the one that the site has at that moment, which another
 * window may have changed.
 */
export async function saveList<K extends keyof Lists>(name: K, change: (list: Lists[K]) => Lists[K]): Promise<void> {
  await send(async () => {
    const { site } = await api('GET', '/api/admin/state');
    return { [name]: change(normSite(site)[name]) };
  });
}

/** What the site answers to a change of its settings or pictures. */
export function takeSite({ site }: Raw): void {
  loaded().site = normSite(site);
}

function send(body: () => Content | Promise<Content>): Promise<Raw> {
  return saveNext('PUT', '/api/admin/site', body, takeSite);
}
