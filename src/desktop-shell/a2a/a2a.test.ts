import { expect, test, vi } from 'vitest';
import { cpuMsOf } from '../../../testing/cpu-time.ts';
import { filesSinceLastText } from '../../bridge/attachments.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { buildA2AContextualMessage } from '../app-agent/a2a-context.ts';
import { createThrottledPinger } from './a2a-heartbeat.ts';
import { injectSyntheticToolTurn, tellUntoldExchanges } from './a2a-synthetic-inject.ts';
import {
  applyMentionCompletion,
  buildA2AMentionOptions,
  filterA2AMentionOptions,
  resolveA2AMention,
} from './mention-resolver.ts';
import { summarizeAgentSkill } from './participants.ts';
import { sendMention } from './send-mention.ts';

const app = (id: string, name: unknown, aliases?: string[]) =>
  ({
    package: {
      manifest: { id, name, agent: aliases && { enabled: true, mention_aliases: aliases } },
    },
  }) as unknown as KivoAppEntry;

const apps = [
  app('expenses', { en: 'Expense Tracker', 'zh-CN': '记账' }, ['money']),
  app('budget', 'Expense', ['money']),
  app('pdf-reader', 'Café'),
];

test('the last mention that names a target routes the message', () => {
  const to = (appId: string, strippedText: string) => ({ participant: { appId }, strippedText });
  const cases: [string, object][] = [
    ['@expense tracker check\nMay', to('expenses', 'check May')],
    ['@Expense, check', to('budget', ', check')],
    ['帮我@记账查询', to('expenses', '帮我 查询')],
    ['@budget ask @nobody', to('budget', 'ask @nobody')],
    ['@Main Chat hello', { participant: { kind: 'main' }, strippedText: 'hello' }],
    [
      '@money left?',
      { status: 'ambiguous', candidates: [{ appId: 'expenses' }, { appId: 'budget' }] },
    ],
    ['@Cafe open', { status: 'unsupported', appName: 'Café' }],
    ['@mainly this', { status: 'unsupported', targetText: 'mainly' }],
    ['write to me@budget.example', { status: 'none' }],
    ['meet @ noon', { status: 'none' }],
  ];
  const options = buildA2AMentionOptions(apps, 'en');
  for (const [text, route] of cases) {
    expect(resolveA2AMention(text, options), text).toMatchObject(route);
  }
});

test('a message that names no target leaves its files to the next one', () => {
  useAppStore.setState({ apps });
  const { addFileMessage, getMessages } = useChatStore.getState();
  const file = Object.assign(new File([], 'may.csv'), { path: '/may.csv' });
  addFileMessage(MAIN_CHAT_BUCKET, file);
  for (const refused of ['@nobody read this', '@money read this']) {
    expect(sendMention(refused)).toBe(true);
  }
  expect(filesSinceLastText(getMessages(MAIN_CHAT_BUCKET))).toEqual([
    { path: '/may.csv', originalName: 'may.csv' },
  ]);
});

test('suggestions are ranked by how well they match, apps without an agent last', () => {
  const options = buildA2AMentionOptions(apps, 'en');
  const cases = {
    '': 'budget expenses main pdf-reader',
    expense: 'budget expenses',
    exptra: 'expenses',
    re: 'expenses pdf-reader',
    主: 'main',
  };
  for (const [query, ids] of Object.entries(cases)) {
    const found = filterA2AMentionOptions(options, query).map(({ id }) => id);
    expect(found.join(' '), query).toBe(ids);
  }
  expect(applyMentionCompletion('Ask @Expense T', '@Expense Tracker')).toBe(
    'Ask @Expense Tracker ',
  );
});

test('an exchange that the engine could not take is told once it can', async () => {
  const statuses = ['rejected', 'applied', 'applied'];
  const inject = vi.fn(async (..._request: unknown[]) => {
    return { status: statuses.shift(), reason: 'engine_not_ready' };
  });
  vi.stubGlobal('desktopAPI', { kivoagentInjectSyntheticToolTurn: inject });
  vi.spyOn(console, 'warn').mockReturnValue();
  const { _configVersion: _engineConfigVersion } = useKivoAgentBridge.getState();
  useKivoAgentBridge.setState({ engineStatus: 'running', _engineConfigVersion });
  useSessionStore.setState({
    ensureActiveSession: async () => 's1',
    fetchSessions: async () => {},
  });
  const tell = (text: string) => {
    const to = { kind: 'app', appId: 'budget', displayName: 'Budget' } as const;
    const from = { kind: 'main', displayName: 'Main Chat' } as const;
    const context = { kind: 'conversation' } as const;
    const envelope = { id: text, correlationId: text, from, to, text, context };
    return injectSyntheticToolTurn(envelope as never, { text: 'Done' } as never);
  };
  await tell('first');
  expect(inject).toHaveBeenCalledTimes(1);
  await tell('second');
  await tellUntoldExchanges();
  const told = inject.mock.calls.map(([, , turn]) => turn);
  expect(told).toMatchObject(
    ['first', 'first', 'second'].map((request) => ({ input: { request } })),
  );
  vi.unstubAllGlobals();
});

test("a skill's summary is its first paragraph as plain text", () => {
  const cases = [
    [
      '# Intel\n```\ncode\n```\nUse **the** `add_note`\n[tool](x).\n\nMore.',
      'Use the add_note tool.',
    ],
    ['# Just A Title', 'Just A Title'],
    ['A'.repeat(250), `${'A'.repeat(200)}…`],
    [' ', undefined],
    ['docs/SKILL.md', undefined],
  ];
  for (const [skill, summary] of cases) expect(summarizeAgentSkill(skill)).toBe(summary);
  // Each start of the desktop reads the skill of every installed app, also a stranger's.
  const hostile = ['[', '_', '\n ', '```\n', '#'].map((part) => `a${part.repeat(100_000)}a`);
  for (const skill of hostile) expect(cpuMsOf(() => summarizeAgentSkill(skill))).toBeLessThan(500);
});

test('progress is reported at once, then once per window', () => {
  const emit = vi.fn();
  const times = [1000, 5999, 6000];
  const pinger = createThrottledPinger(emit, 5000, () => times.shift() ?? 0);
  for (let count = 0; count < 3; count++) pinger.ping();
  expect(emit).toHaveBeenCalledTimes(2);
});

test("an app agent's message carries the other exchanges, each with its label", () => {
  const history = ['@main Which year?', 'From Main Chat: Add', '2026', 'Go on'].map((content) => ({
    role: 'assistant',
    content,
  }));
  expect(buildA2AContextualMessage(' Go on ', history.slice(3), 'en')).toBe('Go on');
  expect(buildA2AContextualMessage('Go on', history, 'en').split('\n\n').slice(1)).toEqual([
    '[App to main chat]\n@main Which year?',
    '[Main chat task]\nFrom Main Chat: Add',
    '[Main chat / A2A reply]\n2026',
    'Current user message:\nGo on',
  ]);
});
