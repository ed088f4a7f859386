import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { build, type InlineConfig, preview } from 'vite';
import { findBrowser } from '../packages/desktop-runtime/src/browser/find-browser.ts';

/** Builds the page in a folder, serves it and starts a browser for it. */
export async function serveGallery(root: string) {
  const outDir = mkdtempSync(join(tmpdir(), 'gallery-'));
  const config: InlineConfig = { root, logLevel: 'error', build: { outDir } };
  await build(config);
  const server = await preview({ ...config, preview: { host: '127.0.0.1', port: 0 } });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  return {
    address: server.resolvedUrls?.local[0] ?? '',
    browser,
    close: async () => {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}
