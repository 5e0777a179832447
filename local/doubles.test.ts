/*
 * Sends a table of addresses through `lead` and compares each answer with the double's address or
 * with undefined, then checks what was noted about the refused ones in `refused` and `lines`.
 */
import { expect, it } from 'vitest';
import { doubles } from './doubles.ts';

it('leads known names to their doubles and nothing else anywhere', () => {
  const lines: string[] = [];
  // No `games` double runs here, so games.tavrin.com must be refused instead of passing for the
  // sub-domain of an artist.
  const running = { service: 'http://127.0.0.1:1', cloudflare: 'http://127.0.0.1:2' };
  const { lead, refused } = doubles(running, (line) => lines.push(line));
  const roads: [string, string | undefined][] = [
    ['https://tavrin.com/api/v1/ping?a=1', 'http://127.0.0.1:1/api/v1/ping?a=1'],
    ['https://www.tavrin.com/', 'http://127.0.0.1:1/'],
    ['https://mina.tavrin.com/songs', 'http://127.0.0.1:1/sub/mina/songs'],
    ['https://api.cloudflare.com/client/v4/accounts', 'http://127.0.0.1:2/client/v4/accounts'],
    ['https://games.tavrin.com/games/', undefined],
    ['https://nottavrin.com/', undefined],
    ['https://tavrin.com.example/', undefined],
  ];
  for (const [address, target] of roads) expect(lead(new URL(address)), address).toBe(target);
  expect(refused).toHaveLength(3);
  expect(lines[0]).toContain('games.tavrin.com');
});
