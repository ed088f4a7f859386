import { expect, test } from 'vitest';
import { createTranslator } from '../../../contracts/texts/translator.ts';
import { catalog } from '../../texts/catalog.ts';
import { statusMeta } from './engine-status.ts';

test('the most important state of the engine is the one shown', () => {
  const t = createTranslator(catalog, () => 'en');
  const idle = {
    configured: true,
    engineStatus: 'running',
    connectionState: 'connected',
    errorMessage: null,
    sending: false,
    cancelling: false,
    runPhase: null,
    hasQuestion: false,
  } as const;
  const cases: [Partial<Parameters<typeof statusMeta>[0]>, string, string][] = [
    [{}, 'Online', 'm'],
    [{ connectionState: 'degraded' }, 'Online', 'm'],
    [{ sending: true }, 'Working', 'In progress'],
    [{ sending: true, hasQuestion: true }, 'Question', 'The agent is waiting for your answer'],
    [{ runPhase: 'awaiting-confirmation' }, 'Working', 'awaiting confirmation'],
    [{ sending: true, runPhase: 'done' }, 'Working', 'In progress'],
    [{ engineStatus: 'error', sending: true }, 'Offline', 'Open config or check connection'],
    [{ connectionState: 'offline', errorMessage: 'No route' }, 'Offline', 'No route'],
    [{ connectionState: 'reconnecting' }, 'Connecting', 'Starting engine'],
    [{ configured: false, engineStatus: 'error' }, 'Setup required', 'Configure KivoStrell'],
  ];
  for (const [change, label, sublabel] of cases) {
    expect(statusMeta({ ...idle, ...change }, 'm', t)).toMatchObject({
      label,
      sublabel,
    });
  }
});
