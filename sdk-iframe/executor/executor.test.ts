import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authoringServerEnv } from '../../testing/authoring-server.ts';
import { readRequestRoute } from '../model-proxy/request-route.ts';
import { readServerConfig } from '../server/config.ts';
import { createServerContext } from '../server/context.ts';
import { resolveAuthoringEnvironment } from './environment.ts';
import { SdkClaudeCodeExecutor } from './executor.ts';
import { buildSdkOptions, getSdkMaxTurns, type SdkOptionsRequest } from './sdk-options.ts';

const key = 'sk-request-0123456789';
const gateway = 'https://gateway.example';

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

function createExecutor(env: Record<string, string>) {
  const config = readServerConfig({ ...authoringServerEnv(), ...env });
  return new SdkClaudeCodeExecutor(createServerContext(config));
}

test.each<[SdkOptionsRequest, object]>([
  [
    { env: { SDK_SETTING_SOURCE_MODE: 'hardened-debug' } },
    { settingSources: ['project', 'local'] },
  ],
  [
    { toolsOverride: [], allowedToolsOverride: [] },
    { tools: [], allowedTools: [] },
  ],
  [{ env: { KIVO_CLAUDE_CODE_EXECUTABLE: '/none' } }, { pathToClaudeCodeExecutable: '/none' }],
  [
    { key, baseUrl: gateway, model: 'm' },
    { env: { ANTHROPIC_API_KEY: key, ANTHROPIC_DEFAULT_HAIKU_MODEL: 'm' } },
  ],
  [{ key, baseUrl: 'https://api.moonshot.cn/anthropic' }, { env: { ANTHROPIC_AUTH_TOKEN: key } }],
  [
    { env: { NO_PROXY: 'Intra, localhost', no_proxy: 'intra,other' } },
    { env: { no_proxy: 'Intra,localhost,other,127.0.0.1,::1' } },
  ],
  [
    { env: { KIVOSTRELL_TARGET_APP_ID: 'kept' }, cwd: '/w' },
    { env: { KIVOSTRELL_TARGET_APP_ID: 'kept', KIVOSTRELL_AUTHORING_CWD: '/w' } },
  ],
])('the options for %j', (request, expected) => {
  expect(buildSdkOptions({ env: {}, ...request })).toMatchObject(expected);
});

// Windows names the variable "Path".
test.each(['PATH', 'Path'])('tools get a usable runner, kivoapp on request, and the %s', (name) => {
  const options = buildSdkOptions({ env: { [name]: '/custom', KIVOSTRELL_CLI: '/inherited' } });
  const path = options.env.PATH?.split(delimiter);
  expect([path?.[0], path?.at(-1)]).toEqual([dirname(process.execPath), '/custom']);
  expect([options.mcpServers, options.env.KIVOSTRELL_CLI]).toEqual([undefined, undefined]);
  expect(() => buildSdkOptions({ nodeExecutable: 'node' })).toThrow('must be an absolute path');
  expect(() => buildSdkOptions({ nodeExecutable: tmpdir() })).toThrow('is not a file');
});

test.each<[NodeJS.ProcessEnv, number | undefined, number]>([
  [{}, 0.5, 5],
  [{ KIVOSTRELL_SDK_MAX_TURNS_PLAN: '3' }, undefined, 3],
  [{ KIVOSTRELL_SDK_MAX_TURNS_PLAN: '3', SDK_MAX_TURNS: '40' }, -3, 40],
  [{ SDK_MAX_TURNS: '40' }, 33.9, 33],
])('the turn limit of a plan with %j and %s is %i', (env, explicit, turns) => {
  expect(getSdkMaxTurns(env, 'plan', explicit)).toBe(turns);
});

test.each(['own', 'outside'])('with the %s agent, no key reaches its tools or the log', (agent) => {
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'inherited-secret');
  const route = readRequestRoute({ apiKey: key, baseUrl: gateway, model: 'm' });
  const options = createExecutor({ KIVO_AGENT: agent }).buildOptions({
    route,
    kivostrellCli: '/cli',
  });
  expect(JSON.stringify(options)).not.toContain('inherited-secret');
  expect(JSON.stringify(options.mcpServers)).not.toContain(key);
  expect(JSON.stringify(options.env).includes(key)).toBe(agent === 'own');
  options.stderr?.(`x-api-key: ${key}`);
  expect(console.error).toHaveBeenLastCalledWith('[claude-cli-stderr] x-api-key: [key]');
});

test("an outside agent's SDK is loaded from the configured folder, and only for that agent", async () => {
  const base = mkdtempSync(join(tmpdir(), 'sdk-'));
  const folder = join(base, 'node_modules/@anthropic-ai/claude-agent-sdk');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), '{"type":"module","main":"index.js"}');
  writeFileSync(
    join(folder, 'index.js'),
    'export async function* query({prompt}) { yield prompt; }',
  );
  const ask = (agent: string, cliId?: string) =>
    createExecutor({ KIVO_AGENT: agent, KIVO_SDK_REQUIRE_BASE: base })
      .run({ cliId, prompt: 'hello', options: buildSdkOptions({ env: {} }) })
      .next();
  expect((await ask('outside')).value).toBe('hello');
  await expect(ask('own')).rejects.toThrow('INVALID_ROUTE');
  expect(() => ask('own', 'other:agent')).toThrow('unsupported cliId: other:agent');
});

test('the environment names what is missing or broken, and never throws', async () => {
  const hostBinariesRoot = mkdtempSync(join(tmpdir(), 'binaries-'));
  const describe = (env: NodeJS.ProcessEnv) =>
    resolveAuthoringEnvironment({ agent: 'outside', env, hostBinariesRoot });
  expect(await describe({})).toMatchObject({
    status: 'needs_repair',
    toolchain: { node: { version: process.version }, git: null },
    managedTools: { registryError: 'MISSING' },
  });
  const tools = [{ tool: 'here', path: process.execPath }, { tool: 'gone', path: '/none' }, 7];
  const registry = { schema: 'kivostrell.host-binaries.registry.v1', tools };
  writeFileSync(join(hostBinariesRoot, 'tool_registry.json'), JSON.stringify(registry));
  expect(await describe({ KIVO_CLAUDE_CODE_EXECUTABLE: '/none' })).toMatchObject({
    ok: false,
    status: 'ready',
    claudeVersion: null,
    managedTools: { registryOk: true, tools: [{ installed: true }, { installed: false }] },
  });
});
