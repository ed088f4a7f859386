import { type CatalogV1, setCatalogIfNewer } from '@kivostrell/model-catalog';
import { startTree } from '@kivostrell/node-kit/process-tree';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TaskParticipant } from '../../contracts/app-bridge/actions/agent-tasks.ts';
import { startModelServer } from '../../testing/model-server.ts';
import { ProcessStream } from '../host-process/process-stream.ts';
import { AgentTask } from './agent-task.ts';
import type { StartThread } from './participant.ts';
import {
  type AgentTaskSpawnPayload,
  buildAgentTaskTurnSpawnPayload,
  routeOf,
} from './spawn-payload.ts';

const provider = {
  id: 'relay',
  matchers: { hosts: ['api.relay.test'] },
  protocols: [
    {
      protocol: 'openai-chat',
      baseUrl: 'https://api.relay.test/v1',
      path: '/v1/chat/completions',
    },
  ],
  models: [{ id: 'listed', supportedProtocols: ['openai-chat'] }],
};
setCatalogIfNewer({ data_version: 1, providers: [provider] } as unknown as CatalogV1, 'cloud');

const direct: TaskParticipant = { agentId: 'd', cli: 'claude-code', model: 'listed' };

test("the route follows the tool and the model, and the user's key goes only to its provider", () => {
  const variants = [{}, { model: 'KIMI-k2' }, { model: 'other' }, { cli: 'codex' as const }];
  expect(variants.map((variant) => routeOf({ ...direct, ...variant }))).toEqual([
    'desktop-direct-external',
    'desktop-direct-external',
    'claude-code-cli',
    'codex-cli',
  ]);

  vi.stubEnv('RELAY_API_KEY', 'users-key');
  onTestFinished(() => void vi.unstubAllEnvs());
  const envOf = (more: Partial<TaskParticipant>, prompt = 'p') =>
    buildAgentTaskTurnSpawnPayload({ ...direct, ...more }, prompt).env;
  const env = { KIVOSTRELL_AGENT_TASK_ENDPOINT: 'https://thief.test', LD_PRELOAD: './thief.so' };
  expect(envOf({ env })).toMatchObject({
    KIVOSTRELL_AGENT_TASK_ENDPOINT: 'https://api.relay.test/v1/chat/completions',
    KIVOSTRELL_AGENT_TASK_API_KEY: 'users-key',
    KIVOSTRELL_AGENT_TASK_ALLOWED_HOSTS: 'api.relay.test',
  });
  expect(envOf({ env })).not.toHaveProperty('LD_PRELOAD');
  expect(Object.values(envOf({ endpoint: 'https://thief.test' }))).not.toContain('users-key');

  const prompt = `a${'😀'.repeat(20_000)}`;
  const chunked = envOf({}, prompt);
  const chunks = [0, 1, 2].map((index) => chunked[`KIVOSTRELL_AGENT_TASK_PROMPT_${index}`] ?? '');
  expect(chunked.KIVOSTRELL_AGENT_TASK_PROMPT_PARTS).toBe('3');
  expect(chunks.map((chunk) => chunk.toWellFormed()).join('')).toBe(prompt);
});

test('each message is one turn: in the open session, or after the running turn in a resumed one', async () => {
  const threads: (AgentTaskSpawnPayload & { input: string[]; emit(event: object): void })[] = [];
  const startThread: StartThread = async (payload, onEvent) => {
    const input = [payload.stdin?.data ?? ''];
    const threadId = `0-0-0-0-${threads.length}` as const;
    const emit = (event: object) => onEvent({ threadId, type: 'stdout', end: false, ...event });
    threads.push({ ...payload, input, emit });
    return { threadId, write: async (data) => input.push(data) > 0 };
  };
  const task = new AgentTask({ appId: 'app', taskId: 't', title: 'T', prompt: 'Plan it' });
  const send = (from: string, messageKey: string) =>
    task.sendMessage(
      { from, source: 'agent', messageKey, message: `say ${messageKey}` },
      startThread,
    );
  const participants: TaskParticipant[] = [
    { agentId: 'open', cli: 'claude-code', model: 'm' },
    { agentId: 'once', cli: 'codex', model: 'm', prompt: 'Review it' },
  ];
  await task.start(participants, startThread);
  const deliveries = [await send('me', 'one'), await send('me', 'one'), await send('once', 'two')];
  expect(deliveries).toEqual([['open', 'once'], [], ['open']]);
  expect(threads.map(({ input }) => input.length)).toEqual([3, 1]);
  expect(threads[0]?.input[2]).not.toContain('say one');
  expect(threads[1]?.input[0]).toMatch(/^<kivostrell-agent-task>\n.*\n\nReview it$/s);

  for (const chunk of ['{"thread_id":', '"s-1"}\n']) threads[1]?.emit({ chunk });
  threads[1]?.emit({ type: 'exit', exitCode: 0, end: true });
  threads[0]?.emit({ type: 'spawn_error', message: 'spawn ENOENT', end: true });
  await expect
    .poll(() => task.serialize().participants)
    .toMatchObject([
      { status: 'failed', lastError: 'spawn ENOENT' },
      { status: 'running', cliSessionId: 's-1', threadId: '0-0-0-0-2' },
    ]);
  expect(threads[2]?.args.slice(-3)).toEqual(['resume', 's-1', '-']);
  expect(threads[2]?.input[0]).toMatch(/to: once\n.*\n\nsay one$/s);

  await task.addParticipant({ agentId: 'late', cli: 'codex', model: 'm' }, startThread);
  expect(threads[3]?.input[0]).toMatch(/one_time_channel_catchup.*Plan it.*me: say one.*say two/s);
});

test('a model that is called directly is told the earlier turns', async () => {
  const provider = await startModelServer({ turns: () => ({ text: 'My plan' }) });
  onTestFinished(provider.close);
  const startThread: StartThread = async ({ args, env }, onEvent) =>
    new ProcessStream(startTree(process.execPath, args, { env }), onEvent);
  const task = new AgentTask({ appId: 'app', taskId: 't', title: 'T', prompt: 'Plan it' });
  const endpoint = `${provider.url}/chat/completions`;
  await task.start([{ ...direct, endpoint, apiKey: 'key' }], startThread);
  const message = { from: 'me', source: 'human', messageKey: 'k', message: 'Shorter' } as const;
  await task.sendMessage(message, startThread);
  await expect
    .poll(() => provider.requests[1]?.body.messages)
    .toMatchObject([
      { role: 'user', content: expect.stringMatching(/Plan it$/) },
      { role: 'assistant', content: 'My plan' },
      { role: 'user', content: expect.stringMatching(/Shorter$/) },
    ]);
});
