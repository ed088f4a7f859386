import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test } from 'vitest';
import { serveOnLoopback } from '../testing/services/serve.ts';
import { resolveCdpConfig, resolveSdkBase, verifyManifestRuntime } from './dev-instance.ts';

test('a manifest wins over variables, and no port is guessed', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'instance-')), 'manifest.json');
  const resolve = (manifest: object) => {
    writeFileSync(file, JSON.stringify(manifest));
    const env = { KIVOSTRELL_INSTANCE_MANIFEST: file, CDP: 'http://other' };
    return resolveCdpConfig({ envNames: ['CDP'], env }).cdpBase;
  };
  const ports = { cdp_actual: '1.5', cdp_requested: '9333' };
  expect(resolve({ instance_id: 'a', ports })).toBe('http://127.0.0.1:9333');
  expect(() => resolve({ instance_id: 'a' })).toThrow('has no CDP URL or port');
  expect(() => resolve({ ports })).toThrow('missing instance_id');
  expect(() => resolveCdpConfig({ envNames: ['CDP'], env: {} })).toThrow('or one of CDP.');
  const manifest = { instance_id: 'a', urls: { sdk_iframe: 'http://localhost:5/page?x' } };
  expect(resolveSdkBase({ manifest })).toBe('http://localhost:5');
});

test('page, runtime, renderer and servers must all be the instance of the manifest', async () => {
  const server = await serveOnLoopback(({ url }) =>
    Response.json({ instance_id: url.endsWith('/api/health') ? 'a' : 'b' }),
  );
  onTestFinished(async () => void (await server.close()));
  const verify = (urls: object, id: unknown = 'a', runtimeId = 'a') => {
    const desktopAPI = {
      getRuntimeInstance: async () => ({ instanceId: runtimeId }),
      ensureSdkIframeServer: async () => ({ token: 'secret' }),
    };
    const window = { __KIVOSTRELL_INSTANCE__: id, desktopAPI };
    const page = { window, location: { href: 'http://localhost:5173/' } };
    const cdp = { evaluate: (expression: string) => runInNewContext(expression, page) };
    return verifyManifestRuntime({ cdp, manifest: { instance_id: 'a', urls } });
  };
  const evidence = await verify({
    sdk_iframe: `${server.url}/chat?x`,
    renderer: 'http://localhost',
  });
  expect(evidence).toMatchObject({ cli_bridge: null, sdk_iframe: { instance_id: 'a' } });
  await expect(verify({}, null)).rejects.toThrow('manifest=a window=missing');
  await expect(verify({}, 'a', 'b')).rejects.toThrow('desktop runtime instance mismatch');
  await expect(verify({ renderer: 'http://localhost:1' })).rejects.toThrow('renderer URL mismatch');
  await expect(verify({ cli_bridge_health: server.url })).rejects.toThrow('manifest=a runtime=b');
});
