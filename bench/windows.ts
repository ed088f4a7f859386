// Builds the Windows package and runs it under Wine, on Linux: tests of the modules that touch files and
// processes, then a journey in the window. Wine has no symbolic links, Unix shell or PowerShell, so
// tests that need one of them are not among these.
import { execFileSync, spawnSync } from 'node:child_process';
import { cpSync, openSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { root } from '../scripts/package/bundle.ts';
import { installFor } from '../scripts/package/fetch-binaries.ts';
import { PRODUCT, readProjectVersion } from '../scripts/package/program-folder.ts';
import { buildWindowsRelease, windowsTarget } from '../scripts/package/windows.ts';
import type { BenchmarkResult } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';
import { runJourney } from './windows/journey.ts';
import { createPrefix, ensureWine } from './windows/wine.ts';

const testFiles = [
  'node-kit/src/atomic-write',
  'node-kit/src/decode-text',
  'node-kit/src/file-name',
  'node-kit/src/windows-programs',
  'kivoagent/src/tools/code',
  'kivoagent/src/tools/command-rules/command-policy',
  'main/app-branch/interrupted',
  'main/app-branch/ops',
  'main/core/boot-diagnostics',
  'main/core/disk-space',
  'main/core/paths',
  'main/file-broker/interrupted-writes',
  'main/install/user-work',
  'main/package-transfer',
];

export default function runOnWindows(): Promise<BenchmarkResult> {
  ensureWine();
  return inTemporaryFolder(async (folder) => {
    const version = readProjectVersion();
    const release = join(folder, 'release');
    await buildWindowsRelease(release, { version, settings: {} });
    const programs = join(folder, 'My Prögrams');
    execFileSync('unzip', ['-q', join(release, '*.zip'), '-d', programs]);
    const installation = join(programs, PRODUCT);
    const node = join(installation, 'versions', version, 'bin', 'node.exe');
    hideFromNode(node, 'VirtualAlloc2');

    const wine = createPrefix(join(folder, 'prefix'));
    try {
      const summary = await runTests(join(folder, 'checkout'), node, wine);
      await runJourney(installation, join(folder, 'home'), wine);
      return { ratio: 1, goal: 1, details: [summary, 'the journey in the window: passed'] };
    } finally {
      spawnSync('wineserver', ['--kill'], { env: wine });
    }
  });
}

/** Wine 8 has only half of this function. Without it, Node takes another one. */
function hideFromNode(program: string, name: string): void {
  const bytes = readFileSync(program);
  bytes.write('-', bytes.indexOf(`${name}\0`));
  writeFileSync(program, bytes);
}

/** Returns the test runner's summary. */
async function runTests(project: string, node: string, env: NodeJS.ProcessEnv): Promise<string> {
  const isSource = (path: string) =>
    !/(^|\/)node_modules$|^(\.git|build|release)$/.test(relative(root, path));
  cpSync(root, project, { recursive: true, filter: isSource });
  await installFor(windowsTarget, project);
  // Node cannot write to a pipe of Wine's.
  const log = join(project, 'tests.log');
  const output = openSync(log, 'w');
  const vitest = join('node_modules', 'vitest', 'vitest.mjs');
  const options = ['run', '--project', 'unit', '--reporter', 'dot'];
  const { status } = spawnSync('wine', [node, vitest, ...options, ...testFiles], {
    cwd: project,
    env: { ...env, NO_COLOR: '1' },
    stdio: ['ignore', output, output],
  });
  const text = readFileSync(log, 'utf8');
  if (status !== 0) throw new Error(`The tests failed under Wine.\n${text}`);
  return `under Wine: ${/Tests .*/.exec(text)?.[0]}`;
}
