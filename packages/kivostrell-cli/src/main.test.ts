import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { reportsDirectorLock } from '../../../contracts/authoring/commands.ts';
import { coerceManifestForInstall } from '../../../contracts/authoring/manifest-coercion.ts';
import type { ReplacedVersion } from '../../../contracts/cli-bridge/messages.ts';
import { dataOf, runKivoapp } from '../../../testing/kivoapp.ts';
import { commands } from './command-table.ts';
import { callDesktop } from './desktop.ts';
import { listEarlierVersions } from './workflow/prepare.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kivoapp-'));
});

const kivoapp = (line: string) => runKivoapp(home, line.split(' '));
const read = (path: string) => readFileSync(join(home, path), 'utf8');
const prepare = 'create prepare --app-id app.local.timer --dir timer';

function write(path: string, content: string | object): void {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), typeof content === 'string' ? content : JSON.stringify(content));
}

async function expectFailure(line: string, code: number, message: RegExp) {
  const result = await kivoapp(line);
  expect(result.stderr, line).toMatch(/^Error \[E_[A-Z_]+\]: .*\n$/);
  expect(result.stderr, line).toMatch(message);
  expect(result.code, line).toBe(code);
  return result.stderr;
}

test('every command has help with an example, and its code loads', async () => {
  for (const [name, command] of Object.entries(commands)) {
    const { code, stdout } = await kivoapp(`${name} --help`);
    expect([code, stdout]).toEqual([0, expect.stringContaining(`Example:\n  kivoapp ${name} `)]);
    expect(await command.load()).toBeTypeOf('function');
  }
});

test('wrong arguments exit with 2 and point to the help', async () => {
  const cases: [string, RegExp][] = [
    ['create', /did you mean "create prepare"/],
    ['logs', /APP_ID is missing, .*\(see `kivoapp logs --help`\)/],
    ['logs timer --tial 3', /unknown option --tial/],
    ['logs timer --tail many', /whole number/],
    ['deliver --op replace', /one of create, update/],
    ['create prepare --app-id timer --run-id ..', /--run-id may hold only/],
    ['authoring run --app-id timer', /give one of --goal/],
  ];
  for (const [line, message] of cases) await expectFailure(line, 2, message);
});

test('without a desktop, one line says what to do', async () => {
  await expectFailure('logs timer', 1, /not running.*Start the desktop/);
  write('user-data/cli-bridge.json', { port: 1, token: 'old' });
  await expectFailure('logs timer --follow', 1, /stale.*Start the desktop/);
  expect(JSON.parse((await kivoapp('logs timer --json')).stdout)).toMatchObject({
    toolId: 'logs',
    ok: false,
    error: { code: 'E_NO_DESKTOP' },
  });
  await expectFailure('mcp', 1, /KIVOSTRELL_TARGET_APP_ID is required for authoring MCP/);
});

test('a caller who waits for the user learns why', async () => {
  const desktop = createServer();
  onTestFinished(() => void desktop.close().closeAllConnections());
  await once(desktop.listen(0, '127.0.0.1'), 'listening');
  const { port } = desktop.address() as AddressInfo;
  write('cli-bridge.json', { port, token: 'token' });
  vi.stubEnv('KIVOSTRELL_DISCOVERY_PATH', join(home, 'cli-bridge.json'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const print = vi.spyOn(process.stderr, 'write').mockReturnValue(true);

  const update = callDesktop('update', { appId: 'app.local.timer' });
  const [, response] = await once(desktop, 'request');
  expect(print).not.toHaveBeenCalled();
  vi.advanceTimersByTime(30_000);
  expect(print.mock.calls).toEqual([[expect.stringContaining('asking the user')]]);
  response.end('{"ok":true}');
  await update;
});

test("prepare keeps written files, and refuses folders that aren't the app's", async () => {
  write('timer/.uploads/sketch.txt', 'sketch');
  dataOf(await kivoapp(`${prepare} --source-ref timer/.uploads --json`));
  expect(read('timer/.kivostrell-source-discovery.json')).toContain('sketch.txt');
  write('timer/index.html', 'mine');
  dataOf(await kivoapp(`${prepare} --run-id second --json`));
  expect(read('timer/index.html')).toBe('mine');
  expect(JSON.parse(read('timer/.kivostrell-workspace.json')).runId).toBe('second');

  await expectFailure('create prepare --app-id other --dir timer', 1, /belongs to app.local.timer/);
  write('taxes/2026.txt', 'mine');
  await expectFailure('create prepare --app-id other --dir taxes', 1, /workspace is not empty/);
  await expectFailure('deliver --app-id other --dir taxes', 1, /not a prepared workspace/);
});

test('an edit lists how the app was before it and before updates, the latest first', async () => {
  const replaced: ReplacedVersion[] = [];
  const versionAt = (path: string, version: string) => {
    write(`${path}/index.html`, version);
    // An install adds the lineage.
    const meta = path === 'installed' && { meta: { dna_id: 'timer' } };
    write(`${path}/manifest.json`, { schema_version: 2, id: 'app.local.timer', version, ...meta });
    return join(home, path);
  };
  const desktop = createServer((_request, response) => {
    const contentHash = read('installed/index.html');
    const editDir = join(home, 'installed');
    response.end(JSON.stringify({ ok: true, installed: true, editDir, contentHash, replaced }));
  });
  onTestFinished(() => void desktop.close().closeAllConnections());
  await once(desktop.listen(0, '127.0.0.1'), 'listening');
  const { port } = desktop.address() as AddressInfo;
  write('user-data/cli-bridge.json', { port, token: 'token' });
  const edit = async (runId: string) =>
    dataOf(
      await kivoapp(`edit prepare --app-id app.local.timer --dir timer --run-id ${runId} --json`),
    );

  const listEarlier = () =>
    listEarlierVersions(join(home, 'timer')).map((folder) => read(`timer/${folder}/index.html`));

  versionAt('installed', '1');
  await edit('first');
  expect(listEarlier()).toEqual([]);
  write('timer/index.html', 'changed');
  expect(listEarlier()).toEqual(['1']);
  write('timer/index.html', '1');
  const now = Date.now();
  for (const version of ['1', '2', '3']) {
    replaced.push({ dir: versionAt(version, version), replacedAtMs: now + 1000 * Number(version) });
  }
  versionAt('installed', '4');
  await edit('second');
  expect(listEarlier()).toEqual(['3', '2', '1']);
  write('timer/index.html', 'changed');
  expect(listEarlier()).toEqual(['4', '3', '2', '1']);

  // Undelivered work outlives as many updates as are kept.
  write('timer/index.html', 'undelivered');
  replaced.length = 0;
  for (const version of ['4', '5', '6', '7', '8', '9']) {
    replaced.push({
      dir: versionAt(version, version),
      replacedAtMs: Date.now() + 60_000 * Number(version),
    });
  }
  versionAt('installed', '10');
  await edit('third');
  write('timer/index.html', 'changed');
  expect(listEarlier()).toContain('undelivered');
  expect(listEarlier().at(-1), 'as it was at the beginning').toBe('1');
});

test('a bad manifest is reported by its field, in a form that the coercion can repair', async () => {
  await kivoapp(prepare);
  const manifest = JSON.parse(read('timer/manifest.json'));
  write('timer/manifest.json', '{\n"id": }');
  await expectFailure('deliver --dir timer', 1, /manifest.json is not valid JSON.*deliver again/);

  const flaws = [{ name: { en: 'Timer' } }, { color: 7 }, { icon: { svg: 'missing.svg' } }];
  write('timer/manifest.json', Object.assign(manifest, ...flaws));
  for (const flaw of flaws) {
    const field = new RegExp(`E_VALIDATION\\]: ${Object.keys(flaw)}\\S* must`);
    const error = await expectFailure('deliver --dir timer', 1, field);
    expect(coerceManifestForInstall(join(home, 'timer'), error).changed).toBe(true);
  }
  const repaired = JSON.parse(read('timer/manifest.json'));
  write('timer/manifest.json', { ...repaired, name: 'New app' });
  write('timer/index.html', '<title>Tea &amp; eggs</title><p>Hi</p>');
  await expectFailure('deliver --dir timer', 1, /E_NO_DESKTOP/);
  expect(JSON.parse(read('timer/manifest.json')).name).toBe('Tea & eggs');
  write('timer/index.html', '<p>Hi</p>\n<script src="https://example.com/x.js"></script>');
  await expectFailure('deliver --dir timer', 1, /R3 index.html:2/);
});

test('the director lock refuses other runs, but not its own or after its holder has died', async () => {
  const lock = '.kivostrell/events/app.local.timer/director.lock';
  write(lock, { runId: 'first', pid: process.pid });
  const error = await expectFailure(`${prepare} --run-id second`, 1, /session: first .*Wait/);
  expect(reportsDirectorLock(error)).toBe(true);
  expect((await kivoapp(`${prepare} --run-id first`)).code).toBe(0);
  expect(existsSync(join(home, lock))).toBe(true);

  write(lock, { runId: 'first', pid: 2 ** 30 });
  expect((await kivoapp(`${prepare} --run-id second`)).code).toBe(0);
  expect(existsSync(join(home, lock))).toBe(false);

  // Since the system's last start, the id has gone to another process.
  write(lock, { runId: 'first', pid: process.pid });
  utimesSync(join(home, lock), 0, 0);
  expect((await kivoapp(`${prepare} --run-id third`)).code).toBe(0);
});

test("setup writes the slash command for the tools that it finds, and keeps the user's own", async () => {
  write('.cursor/commands/kivoapp.md', 'mine');
  write('.codeium/windsurf/settings.json', {});
  expect(dataOf(await kivoapp('setup --list --json'))).toEqual({
    detected: ['cursor', 'windsurf'],
  });
  const { configured } = dataOf(await kivoapp('setup all --json'));
  expect(configured).toMatchObject([{ status: 'already_configured' }, { status: 'configured' }]);
  expect(read('.cursor/commands/kivoapp.md')).toBe('mine');
  const skill = await kivoapp('skill --installable');
  expect(readFileSync(configured[1].filePath, 'utf8')).toBe(skill.stdout);
});
