// The artist's addresses on other networks, checked alike where they are typed and where they are stored.
import networks from './networks.json';

const UNSAFE = /[\s<>"'`\\]/;
/** The parser drops a port that is the usual one, but an address of an artist never names any. */
const HAS_PORT = /^https:\/*[^/?#]*:\d*([/?#]|$)/i;

/** Host names; `*.name` stands for every sub-domain of a name. */
type Hosts = { hosts: readonly string[] };

/** The address in its normal form when it belongs to the network. */
export function linkOn(network: Hosts | undefined, address: string): string | undefined {
  const link = address.trim();
  if (!network || [...link].length > networks.max_url || UNSAFE.test(link) || !URL.canParse(link)) return undefined;
  const { protocol, username, password, hostname, href } = new URL(link);
  const plain = protocol === 'https:' && !username && !password && !HAS_PORT.test(link);
  const known = network.hosts.some((host) =>
    host.startsWith('*.') ? hostname.endsWith(host.slice(1)) && hostname.length > host.length - 1 : hostname === host,
  );
  return plain && known ? href : undefined;
}

export function exampleOf({ hosts }: Hosts): string {
  return `https://${hosts[0]!.replace('*.', 'name.')}/…`;
}
