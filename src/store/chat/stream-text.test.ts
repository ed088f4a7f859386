import { expect, test } from 'vitest';
import type { ChatMessage } from './message.ts';
import { appendStreamedText, type StreamState } from './stream-text.ts';

const message = (role: ChatMessage['role'], content: string): ChatMessage => ({
  id: content,
  role,
  content,
  timestamp: '',
});
const card = '<!--UPDATE_DIFF:{}-->';
const long = 'A sentence that is clearly longer than fifty characters, all told.';

function stream(before: ChatMessage[], chunks: string[], isNew = false): string[] {
  const start: StreamState = { messages: before, turn: { isNew, pendingSuffix: '' } };
  return chunks
    .reduce(appendStreamedText, start)
    .messages.filter(({ role }) => role === 'assistant')
    .map(({ content }) => content);
}

test('streamed text joins the right bubble, once and without machine markers', () => {
  const cases: [string, ChatMessage[], string[], string[]][] = [
    ['chunks join in order', [], ['Hel', 'lo'], ['Hello']],
    ['a resent whole text adds its new part', [], [long, `${long} more`], [`${long} more`]],
    ['a resent tail adds nothing', [], [long, long.slice(-30)], [long]],
    ['a short repetition is text', [], [`${long} ha ha`, ' ha'], [`${long} ha ha ha`]],
    ['a marker cut in two never shows', [], ['Done <!--KIVO_STEP:{"a"', ':1}-->now'], ['Done now']],
    [
      'any marker may be cut after its first characters',
      [],
      ['a<!--', 'KIVO_STATUS:x-->b'],
      ['ab'],
    ],
    ['a marker cut inside its name', [], ['a<!--', 'K', 'IVO_APP_READY:{', '}-->b'], ['ab']],
    ['a marker cut after every character', [], [...'a<!--KIVO_STEP:1-->b'], ['ab']],
    ['a held-back start that is no marker', [], ['1 <', ' 2 <!--K', 'eep'], ['1 < 2 <!--Keep']],
    ['an ordinary comment is text', [], ['x <!--todo'], ['x <!--todo']],
    [
      'text after a card joins the prose before it',
      [message('assistant', 'Hi'), message('assistant', card)],
      [' there'],
      ['Hi there', card],
    ],
    ['a card alone is never appended to', [message('assistant', card)], ['x'], [card, 'x']],
    ['a user message starts a bubble', [message('user', 'q')], ['a'], ['a']],
    ['blank text makes no bubble', [message('user', 'q')], ['\n\n'], []],
  ];
  for (const [title, before, chunks, after] of cases) {
    expect(stream(before, chunks), title).toEqual(after);
  }
  const newTurn = stream([message('assistant', 'Hi')], ['\n\n', 'Hi', ' you'], true);
  expect(newTurn, 'a new turn').toEqual(['Hi', 'Hi you']);
});
