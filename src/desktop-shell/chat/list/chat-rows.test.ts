import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { ChatRows, type ListRow } from './chat-rows.ts';

type Written = [role: 'user' | 'assistant', content: string, more?: Partial<ChatMessage>];

const talk = (...written: Written[]): ChatMessage[] =>
  written.map(([role, content, more], index) => ({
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
const picture = { fileType: 'image', data: '', mimeType: 'image/png' } as const;
const step = { id: 's1', type: 'tool', sequence: 0, status: 'running', title: 'read' } as const;

test('each message is shown as what it stands for, or not at all', () => {
  const cases: [string, ChatMessage[], string[]][] = [
    ['a welcome opens a talk', talk(['assistant', welcome], ['user', 'q']), ['welcome', 'q']],
    ['so does one of former versions', talk(['assistant', oldWelcome]), ['welcome']],
    ['a late welcome is gone', talk(['user', 'q'], ['assistant', welcome]), ['q']],
    [
      'an answer about keys stays',
      talk(['user', 'q'], ['assistant', 'KivoStrell takes your API key in its settings.']),
      ['q', 'KivoStrell takes your API key in its settings.'],
    ],
    ['a file is a card', talk(['assistant', file]), ['file a.txt']],
    ['prose gives its file away', talk(['assistant', `Here:\n${file}  `]), ['Here:', 'file a.txt']],
    ['a damaged file marker is nothing', talk(['assistant', '<!--KIVOAGENT_FILE:{-->']), []],
    ['an error is a card', talk(['assistant', '<!--KIVOAGENT_ERROR:{}-->']), ['card']],
    ['thoughts are not shown', talk(['assistant', '<!--KIVOAGENT_THOUGHT:{"a":1}-->']), []],
    ['cards to come are not shown', talk(['assistant', '<!--SETUP_SUCCESS-->']), []],
    ['warnings of the engine neither', talk(['assistant', `${warning}\n我在。`]), ['我在。']],
    ['but a person may write them', talk(['user', warning]), [warning]],
    [
      'markers inside prose go',
      talk(['assistant', 'Done.<!--KIVO_APP_READY:{"appId":"a"}-->']),
      ['Done.'],
    ],
    ['markers alone are nothing', talk(['assistant', '<!--KIVO_STEP:{"a":1}-->']), []],
    ['files need no text', talk(['assistant', warning, { files: [picture] }]), ['files']],
    ['steps need none either', talk(['assistant', '', { activities: [step] }]), ['1 steps']],
    [
      'a technical summary goes beside the card of its app',
      talk(['user', 'q'], ['assistant', summary], ['assistant', appCard]),
      ['q'],
    ],
    [
      'in any other turn it stays',
      talk(['assistant', appCard], ['user', 'q'], ['assistant', summary]),
      ['q', '已创建完成：`index.html`'],
    ],
  ];
  for (const [title, messages, rows] of cases) expect(show(messages), title).toEqual(rows);
});

test('the step that the status row tells of is not listed as well', () => {
  const other = { ...step, id: 's2' };
  expect(show(talk(['assistant', 'a', { activities: [step, other] }]), 's1')).toEqual([
    'a + 1 steps',
  ]);
  expect(show(talk(['assistant', '', { activities: [step] }]), 's1')).toEqual([]);
});

test('messages of one sender in one minute share the time under the last of them', () => {
  const rows = new ChatRows().update(
    talk(['assistant', 'a'], ['assistant', 'b'], ['user', 'c'], ['assistant', 'd']),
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
