// A short walk of the restless user: `bench/restless.ts` says how to repeat it and to take longer ones.
import { expect, test } from 'vitest';
import { playRestlessUser } from '../../bench/restless-user/play.ts';
import { listMissing } from '../../scripts/screen.ts';
import { openDisplay } from '../real-desktop.ts';

/** Work that goes on in the background, and what it must not disturb. */
const steps = [
  ...['createApp:submit:hurry', 'edit:hurry:app.local.alpha', 'openApp:hurry:app.local.bravo'],
  ...['typeMemo', 'importApp:hurry:update:app.local.charlie', 'openChat:hurry', 'typeDraft'],
  ...['send:slow:hurry', 'openApp:app.local.bravo', 'typeMemo:hurry', 'updateApp:app.local.bravo'],
  ...[
    'edit:hurry:add WORD with a refused key',
    'edit:what does WORD mean',
    'merge',
    'killAndStart',
  ],
  ...['openInWindow:app.local.bravo', 'openApp:app.local.alpha', 'letAgentClick:app.local.bravo'],
  ...['typeMemo', 'openInWindow:app.local.charlie', 'bringBack'],
];

test.skipIf(listMissing().length > 0)(
  'whatever the user does at the wrong moment, nothing is lost and each request has one outcome',
  async () => {
    const display = await openDisplay();
    const play = { seed: 1, steps: 0, display: display.name, only: steps };
    const { problems } = await playRestlessUser(play).finally(display.close);
    expect(problems).toEqual([]);
  },
);
