import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { openDesktop } from '../desktop-driver.ts';
import { startFakeRegistry } from '../fake-registry.ts';

/** In place of `kivoapp setup`, which would report whatever this machine has. */
const setupScript = `console.log(JSON.stringify({ ok: true, data: {
  configured: [{ tool: 'cursor', status: 'already_configured', filePath: 'rules' }],
  detected: ['windsurf'],
} }));`;

test.skipIf(process.platform === 'win32')(
  'the panel shows the tools and installs one after a confirmation',
  async () => {
    const registry = await startFakeRegistry();
    onTestFinished(registry.close);
    const script = join(mkdtempSync(join(tmpdir(), 'cli-')), 'cli.mjs');
    writeFileSync(script, setupScript);
    const desktop = await openDesktop({
      env: {
        KIVOSTRELL_CLI: script,
        KIVOSTRELL_AGENT_SOURCES: registry.writeSources('tampered', 'good'),
        NODE_EXTRA_CA_CERTS: registry.certificateFile,
      },
    });
    onTestFinished(async () => void (await desktop.close()));
    const { shell } = desktop;
    await shell.getByRole('button', { name: 'Settings', exact: true }).click();
    await shell.getByRole('button', { name: /^Model settings/ }).click();
    const panel = shell.getByRole('region', { name: 'External AI Tools' });
    const rows = () => panel.getByRole('listitem').allTextContents();

    await panel.getByRole('button', { name: 'Rescan' }).click();
    await expect
      .poll(rows)
      .toEqual([
        'Claude CLInot foundInstall',
        'Cursor/kivoapp ready',
        'Windsurfdetected, not configured',
      ]);
    await panel.getByRole('button', { name: 'Install' }).press('Enter');
    await shell.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
    await panel.getByRole('button', { name: 'Install' }).click();
    expect(registry.requests).toEqual([]);
    await shell.getByRole('alertdialog').getByRole('button', { name: 'Install' }).click();
    await expect.poll(rows).toContain('Claude CLIdetected, not configured');
    expect(await panel.getByRole('log').textContent()).toMatch(
      /integrity mismatch\ndone, .* from good/,
    );
    expect(await findAccessibilityViolations(shell)).toEqual([]);
  },
);
