import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { mapLLMMessagesToChatMessages } from '../../../store/sessions/history.ts';
import { ChatRows, type ListRow } from './chat-rows.ts';

type MessageSpec = [role: 'user' | 'assistant', content: string, more?: Partial<ChatMessage>];

const conversation = (...specs: MessageSpec[]): ChatMessage[] =>
  specs.map(([role, content, more], index) => ({
    id: `m${index}`,
    role,
    content,
    timestamp: '08:00',
    ...more,
  }));

function shown(row: ListRow): string {
  if (row.kind === 'file') return `file ${row.fileName}`;
  if (row.kind !== 'message') return row.kind;
  const pieces = row.segment?.pieces ?? [];
  const texts = pieces.map((piece) => (piece.kind === 'fence' ? piece.code : piece.text).trim());
  const additions = [
    row.card?.Card && 'card',
    row.steps.length > 0 && `${row.steps.length} steps`,
    row.message.files && 'files',
  ];
  return [...texts, ...additions].filter(Boolean).join(' + ');
}

const show = (messages: ChatMessage[], stepInStatus?: string) =>
  new ChatRows().update(messages, 80, stepInStatus).map(shown);

const welcome = '<!--KIVOAGENT_WELCOME-->';
const oldWelcome = '👋 Welcome to KivoStrell!\n\nYou skipped API key setup.';
const file = '<!--KIVOAGENT_FILE:{"filePath":"/tmp/a.txt"}-->';
const warning = 'Warning: Prompt cache break: message prefix content changed generic';
const appCard = '<!--UPDATE_DIFF:{"appId":"a"}-->';
const summary = '已创建完成：`index.html`';
const image = { fileType: 'image', data: '', mimeType: 'image/png' } as const;
const step = { id: 's1', type: 'tool', sequence: 0, status: 'running', title: 'read' } as const;

test('each message becomes the right rows, or is hidden', () => {
  const cases: [string, ChatMessage[], string[]][] = [
    [
      'a welcome opens a conversation',
      conversation(['assistant', welcome], ['user', 'q']),
      ['welcome', 'q'],
    ],
    ['so does a legacy welcome', conversation(['assistant', oldWelcome]), ['welcome']],
    ['a late welcome is hidden', conversation(['user', 'q'], ['assistant', welcome]), ['q']],
    [
      'an answer about keys stays',
      conversation(['user', 'q'], ['assistant', 'KivoStrell takes your API key in its settings.']),
      ['q', 'KivoStrell takes your API key in its settings.'],
    ],
    ['a file is a card', conversation(['assistant', file]), ['file a.txt']],
    [
      'a trailing file marker becomes its own card',
      conversation(['assistant', `Here:\n${file}  `]),
      ['Here:', 'file a.txt'],
    ],
    [
      'a malformed file marker is hidden',
      conversation(['assistant', '<!--KIVOAGENT_FILE:{-->']),
      [],
    ],
    ['an error is a card', conversation(['assistant', '<!--KIVOAGENT_ERROR:{}-->']), ['card']],
    ['reasoning is hidden', conversation(['assistant', '<!--KIVOAGENT_THOUGHT:{"a":1}-->']), []],
    [
      'markers without a card are hidden',
      conversation(['assistant', '<!--KIVOAGENT_UNKNOWN:{}-->']),
      [],
    ],
    ['engine warnings are hidden', conversation(['assistant', `${warning}\n我在。`]), ['我在。']],
    ['the same text from the user is shown', conversation(['user', warning]), [warning]],
    [
      'markers inside prose are removed',
      conversation(['assistant', 'Done.<!--KIVO_APP_READY:{"appId":"a"}-->']),
      ['Done.'],
    ],
    [
      'a message of only markers is hidden',
      conversation(['assistant', '<!--KIVO_STEP:{"a":1}-->']),
      [],
    ],
    ['files need no text', conversation(['assistant', warning, { files: [image] }]), ['files']],
    [
      'steps need none either',
      conversation(['assistant', '', { activities: [step] }]),
      ['1 steps'],
    ],
    [
      'a technical summary is hidden next to its app card',
      conversation(['user', 'q'], ['assistant', summary], ['assistant', appCard]),
      ['q', 'card'],
    ],
    [
      'in any other turn it stays',
      conversation(['assistant', appCard], ['user', 'q'], ['assistant', summary]),
      ['card', 'q', '已创建完成：`index.html`'],
    ],
  ];
  for (const [title, messages, rows] of cases) expect(show(messages), title).toEqual(rows);
});

test('a file marker that the model only quotes is no card, also when its conversation is reloaded', () => {
  const transcript = [{ role: 'assistant', content: `The page says: ${file}` }];
  expect(show(mapLLMMessagesToChatMessages(transcript, 's'))).toEqual([
    expect.stringContaining('The page says:'),
  ]);
});

test('the step in the status row is not listed twice', () => {
  const other = { ...step, id: 's2' };
  expect(show(conversation(['assistant', 'a', { activities: [step, other] }]), 's1')).toEqual([
    'a + 1 steps',
  ]);
  expect(show(conversation(['assistant', '', { activities: [step] }]), 's1')).toEqual([]);
});

test('messages of one sender in one minute share one timestamp', () => {
  const rows = new ChatRows().update(
    conversation(['assistant', 'a'], ['assistant', 'b'], ['user', 'c'], ['assistant', 'd']),
    80,
  );
  const flags = rows.map((row) => row.kind === 'message' && [row.isGrouped, row.showTimestamp]);
  expect(flags).toEqual([
    [false, false],
    [true, true],
    [false, true],
    [false, true],
  ]);
});

test('no rows go as others come, which would scroll the list', () => {
  const messages = conversation(['user', 'a'], ['assistant', 'b'], ['user', 'c'], ['user', 'd']);
  const rows = new ChatRows();
  expect(rows.update(messages.slice(0, 3), 2).map(shown)).toEqual(['b', 'c']);
  expect(rows.update(messages, 2).map(shown)).toEqual(['b', 'c', 'd']);
  expect(rows.covered).toBe(3);
  const others = messages.map((message) => ({ ...message, id: `other ${message.id}` }));
  expect(rows.update(others, 2).map(shown)).toEqual(['c', 'd']);
});
