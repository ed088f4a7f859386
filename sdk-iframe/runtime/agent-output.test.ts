import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import { expect, test } from 'vitest';
import { assistantTextRequestsUserInput, suppressPrematureDoneCard } from './assistant-text.ts';
import { type Card, createCardFenceParser } from './card-fence-parser.ts';
import { classifyCliCommand, inferGateOutcome, suggestFix } from './command-classifier.ts';

test('cards are recovered wherever the chunks are cut', () => {
  const reply =
    'hello\n```card:progress.notify\n{"a":"x"}\n```mid```card:ask\nplain\n``` end ```card:done\n{"cut';
  for (let size = 1; size <= reply.length; size++) {
    const cards: Card[] = [];
    const texts: string[] = [];
    const parser = createCardFenceParser({
      onCard: (card) => cards.push(card),
      onText: (text) => texts.push(text),
    });
    for (let at = 0; at < reply.length; at += size) parser.feedChunk(reply.slice(at, at + size));
    parser.endTurn();
    expect([cards, texts.join('')], `chunks of ${size}`).toEqual([
      [
        { kind: 'progress.notify', payload: { a: 'x' } },
        { kind: 'ask', payload: { raw: 'plain' } },
      ],
      'hello\nmid end ```card:done\n{"cut',
    ]);
  }
});

test('only calls of our tool drive a gate', () => {
  const cases: [string, string | null][] = [
    ['kivoapp validate ./foo', 'validate'],
    ['cd app && kivostrell test', 'host_ready'],
    ['node "/opt/my tool/cli.mjs" deliver --op create', 'install'],
    ['"$KIVOSTRELL_NODE" "$KIVOSTRELL_CLI" pack-v2 .', 'pack'],
    ['& $env:KIVOSTRELL_NODE $env:KIVOSTRELL_CLI update foo.kivo', 'install'],
    ['test -f index.html && echo ok', null],
    ['install -d icons && echo done', null],
    ['echo kivoapp install', null],
    ['kivoapp logs demo', null],
  ];
  for (const [command, gate] of cases) expect(classifyCliCommand(command), command).toBe(gate);
  expect(['✓ error', 'OK', '0 errors'].map(inferGateOutcome)).toEqual([
    'failed',
    'passed',
    'unknown',
  ]);
  expect(suggestFix({ gate: 'port_conflict_free', reason: 'EADDRINUSE :::3000' })).toEqual({
    autoFixAction: 'lsof -ti:3000 | xargs kill -9',
  });
});

test('questions to the user are recognized, and early done cards removed', () => {
  const cases: [string, boolean][] = [
    ['```card:ask\n{}\n```', true],
    ['你想要哪种颜色？', true],
    ['Please tell me the city.', true],
    ['Why did that fail? Checking.', false],
  ];
  for (const [text, asks] of cases) expect(assistantTextRequestsUserInput(text), text).toBe(asks);

  const done = { type: 'text', text: 'Finished ```card:done\n{}\n```' };
  const call = { type: 'tool_use', id: 't1', name: 'Read', input: {} };
  const message = (...content: object[]) =>
    ({ type: 'assistant', message: { content } }) as AgentMessage;
  expect(suppressPrematureDoneCard(message(done))).toBeNull();
  expect(suppressPrematureDoneCard(message(done, call))).toEqual(message(call));
});
