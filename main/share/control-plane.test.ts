import { expect, onTestFinished, test } from 'vitest';
import { serveOnLoopback } from '../../testing/services/serve.ts';
import { ControlPlane } from './control-plane.ts';

test('a share lasts its time on a computer whose clock is a day ahead', async () => {
  const [hourMs, dayMs] = [3_600_000, 86_400_000];
  const relay = await serveOnLoopback(() => {
    const now = Date.now() - dayMs;
    const grant = { shortcode: 'abcdefghijkl', shareToken: 'token', expiresAt: now + hourMs };
    return Response.json(grant, { headers: { date: new Date(now).toUTCString() } });
  });
  onTestFinished(async () => void (await relay.close()));
  const config = {
    tunnelUrl: relay.url.replace('http', 'ws'),
    publicOrigin: relay.url,
    hostId: 'host',
    authToken: 'host-token',
  };
  const { expiresAt } = await new ControlPlane(config).register({ appPath: '/a/', ttlMs: hourMs });
  expect(Math.abs(expiresAt - Date.now() - hourMs)).toBeLessThan(60_000);
});
