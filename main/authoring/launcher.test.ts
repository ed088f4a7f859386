import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { builtInProgram } from '@kivostrell/coding-agent/client';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { expect, onTestFinished, test } from 'vitest';
import { PORT_FILENAME, readPortFile } from '../../contracts/authoring/port-file.ts';
import { bearerHeader } from '../../contracts/authoring/server-routes.ts';
import { startAuthoringServer } from '../../testing/authoring-server.ts';
import { AuthoringLauncher } from './launcher.ts';

function createLauncher(
  env: NodeJS.ProcessEnv = {},
  startTimeoutMs = 60_000,
  userData = mkdtempSync(join(tmpdir(), 'launcher-')),
) {
  const launcher = new AuthoringLauncher({
    userData,
    env: { ...process.env, KIVO_AGENT: 'own', ...env },
    startTimeoutMs,
  });
  onTestFinished(() => launcher.stop('test'));
  const portFile = join(userData, PORT_FILENAME);
  const log = () => readFileSync(join(userData, 'logs', 'sdk-iframe.log'), 'utf8');
  return {
    launcher,
    userData,
    portFile,
    log,
    pid: () => readPortFile(portFile)?.pid ?? Number.NaN,
  };
}

function serverFolder(script?: string): NodeJS.ProcessEnv {
  const folder = mkdtempSync(join(tmpdir(), 'server-'));
  if (script) writeFileSync(join(folder, 'server.mjs'), script);
  return { KIVO_SDK_SERVER_DIR: folder };
}

test('one server is shared, replaced when it dies, and ended by stop', async () => {
  const { launcher, portFile, log, pid } = createLauncher({ PORT: '1' });
  const [first, second] = await Promise.all([launcher.start(), launcher.start()]);
  expect([second, await launcher.start()]).toEqual([first, { ...first, agent: 'own' }]);
  expect(log().match(/\[start\]/g)).toHaveLength(1);

  const firstPid = pid();
  process.kill(firstPid, 'SIGSTOP');
  const slow = launcher.start();
  await expect.poll(log).toContain('no response yet');
  process.kill(firstPid, 'SIGCONT');
  expect((await slow).token).toBe(first.token);

  process.kill(firstPid, 'SIGKILL');
  const { url, token } = await launcher.start();
  expect(token).not.toBe(first.token);
  const health = await (await fetch(`${url}/api/health`, { headers: bearerHeader(token) })).json();
  expect([health.pid === firstPid, pid(), launcher.isOwnedRunning]).toEqual([
    false,
    health.pid,
    true,
  ]);

  await launcher.stop('test');
  expect([isProcessAlive(health.pid), existsSync(portFile)]).toEqual([false, false]);
});

test('the server of another user-data folder is neither adopted nor ended', async () => {
  const foreign = await startAuthoringServer();
  const { launcher, portFile } = createLauncher();
  writeFileSync(portFile, readFileSync(foreign.config.portFile));
  expect((await launcher.start()).url).not.toBe(foreign.url);
  await launcher.stop('test');
  expect((await foreign.get('/api/health')).ok).toBe(true);
});

test('the server that another version left in the same folders is ended', async () => {
  const earlier = createLauncher({ KIVOSTRELL_CLI: '/earlier/cli.mjs' });
  await earlier.launcher.start();
  const earlierPid = earlier.pid();
  const { launcher, pid } = createLauncher({}, undefined, earlier.userData);
  await launcher.adopt();
  expect(isProcessAlive(earlierPid)).toBe(false);
  await launcher.start();
  expect(isProcessAlive(pid())).toBe(true);
});

test('a stop during a start leaves no server', async () => {
  const { launcher, log } = createLauncher();
  const starting = expect(launcher.start()).rejects.toThrow('was stopped');
  await launcher.stop('before-quit');
  await starting;
  expect(log()).not.toContain('[start]');
});

test('an outside agent is taken only if it is compatible', async () => {
  const cases = [
    [builtInProgram, 'outside'],
    [process.execPath, 'own'],
  ];
  for (const [executable, agent] of cases) {
    const { launcher } = createLauncher({
      KIVO_AGENT: 'outside',
      KIVO_CLAUDE_CODE_EXECUTABLE: executable,
    });
    expect((await launcher.start()).agent, executable).toBe(agent);
  }
});

test('a failed start says why, and leaves no process', async () => {
  const printing = 'for (let line = 1; line <= 25; line++) console.log("out", line);';
  const file = join(mkdtempSync(join(tmpdir(), 'roots-')), 'file');
  writeFileSync(file, '');
  const cases: [NodeJS.ProcessEnv, RegExp][] = [
    [{ KIVO_SDK_IFRAME_PORT: '80' }, /^invalid KIVO_SDK_IFRAME_PORT/],
    [serverFolder(), /^SDK iframe server not found at /],
    [{ KIVOSTRELL_STAGING_ROOT: join(file, 'x') }, /^failed to prepare SDK iframe storage roots/],
    [serverFolder(`${printing} console.error("broken")`), /stdout:\nout 6\n.*out 25\n.*broken$/s],
  ];
  for (const [env, error] of cases) {
    await expect(createLauncher(env).launcher.start()).rejects.toThrow(error);
  }

  const hung = serverFolder("process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);");
  const { launcher, log } = createLauncher(hung, 500);
  await expect(launcher.start()).rejects.toThrow('reported no port in time');
  expect(log()).toMatch(/\[exit\] code=null signal=SIG/);
});
