// Which double on this computer stands for which name of the internet. Everything else is out of reach, and noted.
import { SERVICE_ORIGIN } from '../app/common/service.ts';

const SERVICE = new URL(SERVICE_ORIGIN).hostname;
const GAMES = `games.${SERVICE}`;
const CLOUDFLARE = 'api.cloudflare.com';

/** The addresses of the running doubles, without a slash at the end. */
export type Running = { service?: string; cloudflare?: string; games?: string };

export type Doubles = {
  /** Where a request to this address really goes; nothing when nothing stands for it. */
  lead(url: URL): string | undefined;
  /** Addresses that nothing stands for, as they were asked for. */
  refused: string[];
};

export function doubles(running: Running, log: (line: string) => void = console.error): Doubles {
  const refused: string[] = [];
  return {
    refused,
    lead({ hostname, pathname, search, href }) {
      const path = pathname + search;
      if (running.cloudflare && hostname === CLOUDFLARE) return running.cloudflare + path;
      if (running.games && hostname === GAMES) return running.games + path;
      if (running.service && (hostname === SERVICE || hostname === `www.${SERVICE}`)) return running.service + path;
      // Every other sub-domain is the address of an artist site, which the service hands on.
      if (running.service && hostname.endsWith(`.${SERVICE}`) && hostname !== GAMES)
        return `${running.service}/sub/${hostname.slice(0, -SERVICE.length - 1)}${path}`;
      refused.push(href);
      log(`Nothing stands for ${hostname} on this computer.`);
      return undefined;
    },
  };
}
