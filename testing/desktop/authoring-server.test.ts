import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { expect, onTestFinished, test } from 'vitest';
import { chatPageUrl } from '../../contracts/authoring/page-messages.ts';
import { previewUrl } from '../../contracts/authoring/preview-address.ts';
import { bearerHeader, type SdkIframeServerInfo } from '../../contracts/authoring/server-routes.ts';
import { DEFAULT_PREFERENCES } from '../../contracts/preferences.ts';
import { type OpenDesktop, type OpenOptions, openDesktop } from '../desktop-driver.ts';

async function openWithServer(options?: OpenOptions) {
  const desktop = await openDesktop(options);
  onTestFinished(async () => void (await desktop.close()));
  const info = (await desktop.call('ensureSdkIframeServer')) as SdkIframeServerInfo;
  expect(info).toMatchObject({ ok: true, agent: 'own' });
  const headers = bearerHeader(info.token);
  const { pid } = await (await fetch(`${info.url}/api/health`, { headers })).json();
  return { desktop, url: info.url, token: info.token, headers, pid: pid as number };
}

async function crash({ program }: OpenDesktop): Promise<void> {
  program.kill('SIGKILL');
  await once(program, 'exit');
}

async function embed({ shell }: OpenDesktop, url: string) {
  const element = await shell.evaluateHandle(
    (src) => document.body.appendChild(Object.assign(document.createElement('iframe'), { src })),
    url,
  );
  const frame = await element.contentFrame();
  if (!frame) throw new Error('no frame');
  await frame.waitForURL(url.replace(/\?preview_token=.*/, ''));
  return frame;
}

test('the shell reaches the server, a preview does not, and the next desktop adopts it', async () => {
  const { desktop, url, token, headers, pid } = await openWithServer();
  const post = (request: { address: string; headers: object }) =>
    fetch(request.address, { method: 'POST', headers: { ...request.headers } }).then(
      ({ status }) => status,
      () => 'blocked',
    );
  const path = '/api/chat/run-1/abort';
  const abort = { address: url + path, headers };
  expect(await desktop.shell.evaluate(post, abort)).toBe(200);
  const chatPage = await embed(desktop, chatPageUrl({ url, token }, DEFAULT_PREFERENCES));
  expect(await chatPage.evaluate(post, abort)).toBe(200);

  for (const appId of ['APP-B2', 'APP-A1']) {
    const workspace = join(desktop.userData, 'sdk-iframe', 'apps', appId);
    mkdirSync(workspace, { recursive: true });
    writeFileSync(join(workspace, 'index.html'), '<script type="module" src="app.js"></script>');
    writeFileSync(join(workspace, 'app.js'), 'document.body.append("Hello")');
  }
  const other = await embed(desktop, previewUrl({ url, token }, 'APP-B2'));
  await expect.poll(() => other.textContent('body')).toBe('Hello');
  const preview = await embed(desktop, previewUrl({ url, token }, 'APP-A1'));
  await expect.poll(() => preview.textContent('body')).toBe('Hello');
  expect(await preview.evaluate('location.search + document.cookie')).toBe('');
  expect(await preview.evaluate(post, abort)).toBe('blocked');
  expect(await preview.evaluate(post, { address: path, headers })).toBe(403);
  const addresses = ['/apps/APP-B2/app.js', new URL('app.js', other.url()).href];
  for (const address of addresses) {
    const read = (url: string) =>
      fetch(url).then(
        ({ ok }) => ok,
        () => false,
      );
    expect(await preview.evaluate(read, address), address).toBe(false);
  }

  await crash(desktop);
  // This request makes the server log to a pipe that no longer has a reader.
  expect((await fetch(`${url}/api/chat/run-1/input`, { method: 'POST', headers })).status).toBe(
    400,
  );
  const next = await openWithServer({ home: desktop.home });
  expect([next.url, next.token, next.pid]).toEqual([url, token, pid]);
  // A desktop that never uses the server ends it as well.
  await crash(next.desktop);
  const last = await openDesktop({ home: desktop.home });
  await last.close({ keepsHome: true });
  await expect.poll(() => isProcessAlive(pid)).toBe(false);
});

test('a server whose desktop and user data are gone ends by itself', async () => {
  const { desktop, pid } = await openWithServer();
  await crash(desktop);
  expect(isProcessAlive(pid)).toBe(true);
  await desktop.close();
  await expect.poll(() => isProcessAlive(pid)).toBe(false);
});
