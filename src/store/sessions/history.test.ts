import { expect, test } from 'vitest';
import { cpuMsOf } from '../../../testing/cpu-time.ts';
import { mapLLMMessagesToChatMessages, withEarlierMessages } from './history.ts';

test('a transcript becomes a chat without machine text', () => {
  const system = '<!--KIVOSTRELL_SYSTEM-->rules<!--/KIVOSTRELL_SYSTEM-->\n';
  const report = '<!--KIVO_FEEDBACK:{"appId":"a","code":"user_report_page_frozen"}-->\nFix it.';
  const mapped = mapLLMMessagesToChatMessages(
    [
      { role: 'system', content: 'x' },
      { role: 'user', content: `${system}<!--KIVOSTRELL_REQUEST:{"op":"x"}-->\n` },
      { role: 'user', content: `${system}Hello`, partial: true },
      null,
      { role: 'user', content: '<!--KIVO_ACTION_RESPONSE:{"actionId":"a","params":{}}-->' },
      { role: 'user', content: `${system}${report}` },
      {
        role: 'assistant',
        content: [
          { type: 'thinking', text: 'hm' },
          { type: 'text', text: '\n    One<!--KIVO_STEP:{"a":1}-->' },
          { type: 'text', text: 'Two <!--KIVO_STEP:{"a' },
        ],
        partial: true,
      },
    ],
    's',
  );
  expect(mapped).toEqual([
    { id: 'hist-s-0', role: 'user', content: 'Hello', timestamp: '' },
    // As it was sent: the chat shows a summary of it.
    { id: 'hist-s-1', role: 'user', content: report, timestamp: '' },
    {
      id: 'hist-s-2',
      role: 'assistant',
      content: '    One\n\nTwo <!--KIVO_STEP:{"a',
      timestamp: '',
      badges: { partial: true },
    },
  ]);
});

const conversation = (id: string, ...contents: string[]) =>
  contents.map((content, index) => ({
    id: `${id}${index}`,
    role: content.endsWith('?') ? ('user' as const) : ('assistant' as const),
    content,
    timestamp: '',
  }));

test('a chat that has lost its start gets it back from the transcript', () => {
  const transcript = conversation('t', 'More?', 'One', 'More?', 'Two', 'More?', 'Three');
  const cases: [chat: string[], ids: string[] | undefined][] = [
    [
      ['Two', 'More?', '<!--CARD-->', 'Three'],
      ['t0', 't1', 't2', 't3', 'c1', 'c2', 'c3'],
    ],
    [['Hello', 'More?', 'One', 'More?', 'Two', 'More?'], undefined],
    [['Other?', 'One'], undefined],
    [[], undefined],
  ];
  for (const [chat, ids] of cases) {
    const whole = withEarlierMessages(conversation('c', ...chat), transcript);
    expect(
      whole?.map(({ id }) => id),
      chat.join(),
    ).toEqual(ids);
  }
});

test('a corrupt 5 MB transcript converts in linear time', () => {
  const content = '<!--KIVO_STEP:a<!--KIVOSTRELL_REQUEST:b'.repeat(130_000);
  const convert = () => mapLLMMessagesToChatMessages([{ role: 'user', content }], 's');
  expect(cpuMsOf(convert)).toBeLessThan(2000);
});
