import { mkdtempSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { debuggerFileOf } from '../../contracts/debug/debugger-file.ts';
import { resolveCdpConfig, verifyManifestRuntime } from '../../scripts/dev-instance.ts';
import { connectBrowser } from '../connect-browser.ts';
import { openDesktop } from '../desktop-driver.ts';
import { writeFiles } from '../sample-package.ts';
import { serveOnLoopback } from '../services/serve.ts';

test('a runner reaches a development instance through its manifest, and a stranger does not', async () => {
  const placeholder = await serveOnLoopback(() => new Response());
  const { port, origin } = new URL(placeholder.url);
  await placeholder.close();
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  const manifestPath = join(home, 'instance.json');
  writeFiles(home, {
    'instance.json': JSON.stringify({ instance_id: 'dev-1', ports: { cdp_requested: port } }),
  });
  const env = {
    KIVOSTRELL_INSTANCE: 'dev-1',
    KIVOSTRELL_INSTANCE_MANIFEST: manifestPath,
    KIVO_DEBUG_PORT: port,
  };
  const desktop = await openDesktop({ home, env });
  onTestFinished(async () => void (await desktop.close()));

  const { cdpBase, manifest } = resolveCdpConfig({ env });
  const browser = await connectBrowser(cdpBase);
  const pages = browser.contexts().flatMap((context) => context.pages());
  const cdp = pages.find((page) => page.url().includes('kivoshell'));
  expect(cdp && (await verifyManifestRuntime({ cdp, manifest }))).toMatchObject({
    page: { window_instance: 'dev-1' },
  });

  expect((await fetch(`${origin}/json/version`)).status).toBe(404);
  await expect(chromium.connectOverCDP(`ws://127.0.0.1:${port}/`)).rejects.toThrow();
  expect(statSync(debuggerFileOf(manifestPath)).mode & 0o077).toBe(0);
});
