import { beforeEach, expect, test, vi } from 'vitest';
import type { StorageChange } from '../../../contracts/shell-storage.ts';
import { openShellStorage } from '../../../testing/memory-storage.ts';
import type { ChatMessage } from './message.ts';
import { loadPersistedMessages, persistA2AMirror, persistMessages } from './persistence.ts';

const sent: StorageChange[][] = [];
const message = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: content,
  role: 'assistant',
  content,
  timestamp: '',
  ...more,
});

beforeEach(() => {
  sent.length = 0;
  vi.stubGlobal('localStorage', openShellStorage(sent));
  globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;
});

test('a conversation is restored without its display-only parts', () => {
  const image = { kind: 'image' as const, path: '/a.png', preview_data_url: 'data:…' };
  persistMessages({
    long: Array.from({ length: 250 }, (_, index) => message(`m${index}`)),
    setup: [message('<!--SETUP_WELCOME-->')],
    main: [
      message('look', { role: 'user', attachments: [image] }),
      message('<!--KIVOAGENT_THOUGHT:{}-->'),
      message('Warning: Prompt cache break: prefix changed'),
      message('<!--UPDATE_DIFF:{"appId":"a","preview":"code"}-->'),
      message('', { files: [{ fileType: 'image', data: 'x', mimeType: 'image/png' }] }),
    ],
  });
  const { long, ...rest } = loadPersistedMessages();
  expect(long?.map(({ content }) => content).slice(0, 1)).toEqual(['m50']);
  expect(rest).toEqual({
    main: [
      message('look', { role: 'user', attachments: [{ kind: 'image', path: '/a.png' }] }),
      { ...message('<!--UPDATE_DIFF:{"appId":"a"}-->'), id: expect.any(String) },
      message(''),
    ],
  });
});

test('of a changed chat, only the changed messages are stored', async () => {
  const chat = Array.from({ length: 200 }, (_, index) => message(`m${index}`));
  const other = [message('other')];
  const cases: [
    change: string,
    messages: ChatMessage[],
    first: number,
    from: number,
    added: string[],
  ][] = [
    ['a new message', [...chat, message('new')], 1, 200, ['new']],
    ['a longer answer', [...chat, message('newer')], 1, 200, ['newer']],
    ['another conversation', [message('x'), message('y')], 201, 201, ['x', 'y']],
    ['none', [], 203, 203, []],
  ];
  persistMessages({ main: chat, other });
  await Promise.resolve();
  for (const [change, messages, first, from, added] of cases) {
    sent.length = 0;
    for (const buckets of [
      { main: messages, other },
      { main: messages, other: [...other] },
    ]) {
      persistMessages(buckets);
      await Promise.resolve();
    }
    const texts = added.map((content) => JSON.stringify(message(content)));
    expect(sent, change).toEqual([[{ chat: 'main', first, from, messages: texts }]]);
    const { main = [] } = loadPersistedMessages();
    expect(main, change).toEqual(messages.slice(-200));
  }
});

test('a mirrored card is stored once, with its newest status', () => {
  const card = (id: string, status: 'running' | 'completed') =>
    message(status, {
      id,
      a2aSource: { channelId: 'c', correlationId: 'c', messageId: 'm', status },
    });
  globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = undefined;
  persistA2AMirror('main', [card('first', 'running')]);
  persistA2AMirror('main', [message('prose'), card('second', 'completed')]);
  expect(loadPersistedMessages()).toEqual({ main: [card('first', 'completed')] });
});
