import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { readFiles, sha256, zipOf } from '../../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { resolveComponentOverlayFile } from '../../app-content/component-overlays.ts';
import { ensureManifestComponents } from './component-installer.ts';

/** Serves a release of the component whose only file holds the name of its maker. */
async function startSite() {
  const server = createServer(({ url = '' }, response) => {
    const [, maker = '', file] = url.split('/');
    if (maker === 'silent') return;
    const archive = zipOf({ 'app/a.js': maker.replace('mirror', 'good') });
    const release = { url: 'files.zip', sha256: sha256(archive) };
    response.end(file === 'files.zip' ? archive : JSON.stringify(release));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('apps get the component that they declare, whoever has installed another one first', async () => {
  const [site, userDataPath] = [await startSite(), await useTemporaryUserData()];
  const manifestOf = (maker: string) => ({
    components: [
      {
        ...{ id: 'assets', version: '1.0', manifestUrl: `${site}/${maker}/release.json` },
        overlay: { source: 'app' },
      },
    ],
  });
  const install = (maker: string, capabilities = ['local_network'], isOff = false) =>
    ensureManifestComponents(manifestOf(maker), {
      ...{ userDataPath, onProgress: () => {}, signal: AbortSignal.timeout(2000) },
      network: { isOff, isLocalOff: isOff, capabilities },
    });
  const read = (maker: string) => {
    const contentTypes = { '.js': 'text/javascript' };
    const request = { path: 'a.js', manifest: manifestOf(maker), userDataPath, contentTypes };
    const path = resolveComponentOverlayFile(request)?.filePath;
    return path && readFiles(userDataPath)[path.slice(userDataPath.length + 1)];
  };

  await expect(install('evil', [])).rejects.toThrow('local_network_capability_required');
  await expect(install('evil', ['local_network'], true)).rejects.toThrow('switched off');
  await expect(install('silent')).rejects.toThrow();
  for (const maker of ['evil', 'good', 'mirror']) await install(maker);
  expect(['evil', 'good', 'mirror', 'unknown'].map(read)).toEqual([
    ...['evil', 'good', 'good'],
    undefined,
  ]);
  // What is there needs no network.
  await install('mirror', [], true);
});
