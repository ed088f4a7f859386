// What becomes of a plan request whose model answers badly. The agent is real.
import { expect, test } from 'vitest';
import type { ModelTurn } from '../../testing/model-server.ts';
import { serveInProcess } from '../../testing/planned-runs.ts';

const prose = 'My plan:\n1. Draw the list\n2. Save the entries';
const refused: ModelTurn = { status: 400, error: 'no such thing' };

test.each<[name: string, turns: ModelTurn[], steps: unknown]>([
  ['only thinks', [{ thinking: 'Hm.' }], { length: 5 }],
  ['says nothing', [{ text: '' }], { length: 5 }],
  [
    'answers in prose, and then refuses the repair',
    [{ text: prose }, refused],
    ['Draw the list', 'Save the entries'],
  ],
])('a model that %s still gives a plan', async (_, turns, steps) => {
  const script = [...turns];
  const { start } = await serveInProcess({
    appId: 'app.local.planned',
    turns: () => script.shift() ?? refused,
  });
  const { end, all } = await (await start({})).ended();
  expect(end).toMatchObject({ event: 'done', planOnly: true });
  expect(all('draft')[0]?.plan).toMatchObject({ steps });
});
