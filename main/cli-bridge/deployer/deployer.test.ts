import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setDefaultCACertificates } from 'node:tls';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fakeAgentScript, startFakeRegistry } from '../../../testing/fake-registry.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { deployCliAndSetup, readSetupState } from './deploy-cli.ts';
import { installAgent, issueConfirmation } from './install-agent.ts';
import { managedCommandPath, wrapperFor, writeExecutable } from './managed-commands.ts';
import { detectClaudeCodeCli, findOutsideAgent, managedAgentPath } from './outside-agent.ts';

let home: string;

beforeEach(async () => {
  home = await useTemporaryUserData();
  vi.stubEnv('HOME', home);
  // Only the test's own folders are searched for an agent.
  vi.stubEnv('PATH', [join(home, 'old'), join(home, 'new')].join(':'));
  vi.stubEnv('KIVO_CLAUDE_CODE_EXECUTABLE', '');
  vi.stubEnv('KIVO_AGENT', '');
});

const posixTest = test.skipIf(process.platform === 'win32');

posixTest(
  'the setup runs after a deployment, and again only when the tool has changed',
  async () => {
    const script = join(home, "the tool's script.cjs");
    const calls = join(home, 'calls');
    const configured = [{ tool: 'cursor', status: 'configured', filePath: 'rules' }];
    writeFileSync(
      script,
      `require('fs').appendFileSync(${JSON.stringify(calls)}, process.argv.slice(2) + ';');
    console.log('${JSON.stringify({ ok: true, data: { configured } })}');`,
    );
    vi.stubEnv('KIVOSTRELL_CLI', script);
    await deployCliAndSetup();
    await deployCliAndSetup();
    expect((await readSetupState())?.tools).toEqual(configured);
    execFileSync(managedCommandPath('kivoapp'), ['two words']);
    expect(readFileSync(calls, 'utf8')).toBe('setup,all,--json;two words;');

    appendFileSync(script, 'console.log("not JSON");');
    await deployCliAndSetup();
    expect((await readSetupState())?.tools).toEqual([]);
  },
);

posixTest('detection takes the first command that accepts --bare', async () => {
  const [old, fitting] = [join(home, 'old', 'claude'), join(home, 'new', 'claude')];
  await writeExecutable(old, '#!/bin/sh\necho --barely\n');
  await writeExecutable(fitting, fakeAgentScript);
  await writeExecutable(managedAgentPath(), "#!/bin/sh\necho the user's own\n");
  expect(await detectClaudeCodeCli()).toMatchObject({
    path: fitting,
    incompatiblePaths: [old, managedAgentPath()],
  });
  expect(existsSync(managedAgentPath())).toBe(true);
  // The user waits for this search, so it tries nothing after the first fitting command.
  expect(await findOutsideAgent()).toMatchObject({ path: fitting, incompatiblePaths: [old] });

  // The time limit ends a command by a signal too, and it may only have been slow.
  await writeExecutable(managedAgentPath(), wrapperFor(['/bin/sh', '-c', 'kill $$']));
  await detectClaudeCodeCli();
  expect(existsSync(managedAgentPath())).toBe(true);
});

posixTest(
  'an install needs a fresh confirmation and a verified package from an allowed host',
  async () => {
    const registry = await startFakeRegistry();
    onTestFinished(registry.close);
    setDefaultCACertificates([registry.cert]);
    const install = (token = issueConfirmation().token) => installAgent(token, () => {});

    vi.stubEnv('KIVOSTRELL_AGENT_SOURCES', join(home, 'absent.json'));
    expect(await detectClaudeCodeCli()).toMatchObject({ canInstall: false });
    expect(await install()).toEqual({
      ok: false,
      error: expect.stringContaining('this build has no download source'),
    });

    const refusals = {
      tampered: 'integrity mismatch',
      foreign: 'refused redirect host: foreign.invalid',
      plain: 'refused non-https url: http:',
      loop: 'too many redirects',
      missing: 'HTTP 404',
    };
    for (const [source, error] of Object.entries(refusals)) {
      vi.stubEnv('KIVOSTRELL_AGENT_SOURCES', registry.writeSources(source));
      expect(await install()).toEqual({ ok: false, error });
    }
    expect(existsSync(join(home, '.kivostrell'))).toBe(false);

    registry.writeSources('tampered', 'moved');
    const { token, ttlMs } = issueConfirmation();
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + ttlMs + 1);
    expect(await install(token)).toEqual({ ok: false, error: 'confirmation expired' });
    clock.mockRestore();
    expect(await install(token)).toEqual({ ok: false, error: 'confirmation token required' });

    const path = managedAgentPath();
    expect(await Promise.all([install(), install()])).toMatchObject([
      { ok: true, path },
      { ok: true, path },
    ]);
    expect(execFileSync(path, ['hi'], { encoding: 'utf8' })).toBe('fake agent: --bare hi\n');
    expect(await install()).toEqual({ ok: true, alreadyInstalled: true, path });

    rmSync(join(home, '.kivostrell', 'claude-code'), { recursive: true });
    expect(await detectClaudeCodeCli()).toMatchObject({
      userInstalled: false,
      incompatiblePaths: [],
    });
    expect(existsSync(path)).toBe(false);
  },
);
