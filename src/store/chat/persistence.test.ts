import { beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from './message.ts';
import { loadPersistedMessages, persistA2AMirror, persistMessages } from './persistence.ts';

const stored = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
});
const message = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: content,
  role: 'assistant',
  content,
  timestamp: '',
  ...more,
});

beforeEach(() => {
  stored.clear();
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

test('chats are only written again after a change', () => {
  const setItem = vi.spyOn(localStorage, 'setItem');
  const writes = () => setItem.mock.calls.filter(([key]) => key.includes('messages')).length;
  const chats = { main: [message('one')], edit: [message('other')] };
  for (const saved of [chats, chats, { ...chats, main: [message('two')] }]) persistMessages(saved);
  expect(writes()).toBe(2);
  expect(loadPersistedMessages()).toEqual({ main: [message('two')], edit: [message('other')] });
});

test('in a full storage, the chats of apps make room for the one that the user reads', () => {
  const quota = vi.spyOn(localStorage, 'setItem').mockImplementation((key, value) => {
    if (value.length > 5_000) throw new Error('QuotaExceededError');
    stored.set(key, value);
  });
  const chat = Array.from({ length: 40 }, (_, index) => message(`m${index}`));
  const saveRunState = () => true;
  expect(
    persistMessages({ 'kivoagent-1': chat, 'edit:a:kivoagent-1': [...chat] }, saveRunState),
  ).toBe(true);
  const sizes = Object.values(loadPersistedMessages()).map(({ length }) => length);
  expect(sizes).toEqual([40, 10]);
  expect(persistMessages({ 'kivoagent-1': [...chat, ...chat] }, saveRunState)).toBe(false);
  quota.mockRestore();
});

test('only the frame that renders the chat writes transcripts; a corrupt value loads nothing', () => {
  globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = undefined;
  persistMessages({ main: [message('hi')] });
  expect(loadPersistedMessages()).toEqual({});
  stored.set('kivostrell-chat-messages', '{"main": 5}');
  expect(loadPersistedMessages()).toEqual({});
});

test('a mirrored card is stored once, with its newest status', () => {
  const card = (id: string, status: 'running' | 'completed') =>
    message(status, {
      id,
      a2aSource: { channelId: 'c', correlationId: 'c', messageId: 'm', status },
    });
  persistA2AMirror('main', [card('first', 'running')]);
  persistA2AMirror('main', [message('prose'), card('second', 'completed')]);
  expect(loadPersistedMessages()).toEqual({ main: [card('first', 'completed')] });
});
