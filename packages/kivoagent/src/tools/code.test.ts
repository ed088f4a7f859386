import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { only, openEngine } from '../../../../testing/engine-home.ts';
import type { ExecResult } from '../interface.ts';

async function openWith(turns: number, input: Record<string, unknown>) {
  const exec = vi.fn<(program: string, args: string[]) => Promise<ExecResult>>();
  const script = Array.from({ length: turns }, () => [
    { tools: [{ name: 'execute_code', input }] },
    { text: 'Ran.' },
  ]);
  const engine = await openEngine(script.flat(), { execProvider: { exec } });
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await engine.close();
  });
  vi.stubEnv('PATH', '');
  return { ...engine, exec };
}

test('a Python is offered if there is none, or none with the package that a script needs', async () => {
  const cases: [missingModule: string | undefined, summary: RegExp][] = [
    [undefined, /^\{"status":"runtime_not_found","language":"python".*No python was found/],
    ['docx', /^\{"status":"runtime_not_found","language":"python".*lacks python-docx/],
    ['openpyxl.styles', /^\{"status":"runtime_not_found","language":"python".*lacks openpyxl/],
    ['my_module', /^\[stderr\]/],
  ];
  const code = { language: 'python', code: 'import docx' };
  const { say, exec, home } = await openWith(cases.length, code);
  for (const [missingModule, summary] of cases) {
    if (missingModule) {
      for (const name of ['python3', 'python3.exe']) {
        writeFileSync(join(home, name), '', { mode: 0o755 });
      }
      vi.stubEnv('PATH', home);
      const stderr = `Traceback:\nModuleNotFoundError: No module named '${missingModule}'\n`;
      exec.mockResolvedValue({ stdout: '', stderr, exitCode: 1 });
    }
    const [end] = only(await say('Change my table', { op: 'chat' }), 'tool_end');
    expect(end?.summary).toMatch(summary);
  }
});

test('the runs of messengers too use the Python that the user has installed', async () => {
  const { say, exec, home } = await openWith(1, { language: 'python', code: 'print(2)' });
  const python = join(
    home,
    'code-runtimes/python',
    process.platform === 'win32' ? 'python.exe' : 'bin/python3',
  );
  mkdirSync(dirname(python), { recursive: true });
  writeFileSync(python, '');
  exec.mockResolvedValue({ stdout: '2', stderr: '', exitCode: 0 });
  await say('Calculate', { op: 'chat', workspaceDir: join(home, 'wechat-bridge') });
  expect(exec.mock.lastCall?.[0]).toBe(python);
});

test("without a Node of the user's, scripts run with the one that runs this program", async () => {
  const { say, exec } = await openWith(1, { language: 'node', code: 'console.log(1 + 1)' });
  exec.mockResolvedValue({ stdout: '2', stderr: '', exitCode: 0 });
  await say('Calculate', { op: 'chat' });
  expect(exec.mock.lastCall?.[0]).toBe(process.execPath);
});

test('a script that reads a document hears that the user has it open', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'open-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const table = join(folder, 'costs.xlsx');
  const code = `console.log(require('fs').statSync('${table}').size)`;
  const { say, exec } = await openWith(2, { language: 'node', code });
  vi.stubEnv('HOME', folder);
  vi.stubEnv('USERPROFILE', folder);
  exec.mockResolvedValue({ stdout: '0', stderr: '', exitCode: 0 });
  writeFileSync(table, '');
  const summaries: string[] = [];
  const look = async () =>
    summaries.push(only(await say('Add the rent', { op: 'chat' }), 'tool_end')[0]?.summary ?? '');
  await look();
  writeFileSync(join(folder, '~$costs.xlsx'), '');
  await look();
  expect(summaries).toEqual([
    expect.stringMatching(/^0/),
    expect.stringContaining('seems to have costs.xlsx open'),
  ]);
});

test('a Node script may be a module or CommonJS', async () => {
  const run = promisify(execFile);
  const scripts = [
    "const { join } = require('path');\nconsole.log(join(__dirname, 'a') === join(process.cwd(), 'a'));",
    "import { join } from 'node:path';\nconst require = join;\nconsole.log(await (require('a') === 'a'));",
  ];
  for (const code of scripts) {
    const { say, exec } = await openWith(1, { language: 'node', code });
    exec.mockImplementation(async (program, args) => {
      const output = await run(program, args).catch((error) => error);
      return { stdout: output.stdout, stderr: output.stderr, exitCode: 0 };
    });
    const [end] = only(await say('Calculate', { op: 'chat' }), 'tool_end');
    expect(end?.summary).toMatch(/^true/);
  }
});
