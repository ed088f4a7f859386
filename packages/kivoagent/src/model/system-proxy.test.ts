import { expect, test } from 'vitest';
import { pickFirstCandidate } from './system-proxy.ts';

test('the first usable entry of a proxy answer wins', () => {
  const cases: [string, string | undefined][] = [
    ['PROXY a:1; PROXY b:2; DIRECT', 'http://a:1'],
    ['\tdirect\t; PROXY a:1', undefined],
    ['FOOBAR x; PROXY; SOCKS5Hhost:1; PROXY a b; https Host:8443 ', 'http://Host:8443'],
    ['SOCKS5H h:1', 'socks5://h:1'],
    ['SOCKS4 h:1', 'socks4://h:1'],
    [' ; ; ', undefined],
  ];
  for (const [answer, proxy] of cases) expect(pickFirstCandidate(answer), answer).toBe(proxy);
});
