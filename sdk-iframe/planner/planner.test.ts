// What becomes of a plan request whose model answers badly. The agent is real.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ModelTurn } from '../../testing/model-server.ts';
import { planAnswer, serveInProcess } from '../../testing/planned-runs.ts';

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
  ['does as it is told', [planAnswer('Save the entries')], ['Save the entries']],
])(
  'a model that %s gives a plan, and each call is in the usage ledger',
  async (_, turns, steps) => {
    const script = [...turns];
    const { start } = await serveInProcess({
      appId: 'app.local.planned',
      turns: () => script.shift() ?? refused,
    });
    const run = await start({});
    const { end, all } = await run.ended();
    expect(end).toMatchObject({ event: 'done', planOnly: true });
    expect(all('draft')[0]?.plan).toMatchObject({ steps });
    const ledger = join(`${process.env.KIVOSTRELL_LEDGER_DIR}`, '**/*.sdk-iframe.jsonl');
    const readRows = () =>
      globSync(ledger)
        .flatMap((file) => readFileSync(file, 'utf8').split('\n'))
        .filter((line) => line.includes(run.runId));
    await vi.waitFor(() => expect(readRows()).toHaveLength(turns.length));
  },
);
