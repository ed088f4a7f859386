import { expect, test } from 'vitest';
import { afterLastWindow, closeHides, type LastWindowFacts } from './window-rules.ts';

test('the last window ends the program, installs an update, or leaves all as it is', () => {
  const usual: LastWindowFacts = {
    wasMainWindowEverCreated: true,
    needsManualInstallation: false,
    hasPendingUpdate: false,
    isAuthoringServerRunning: false,
  };
  const cases: [Partial<LastWindowFacts>, ReturnType<typeof afterLastWindow>][] = [
    [{}, 'quit'],
    [{ wasMainWindowEverCreated: false }, 'stay'],
    [{ hasPendingUpdate: true }, 'install-update'],
    [{ hasPendingUpdate: true, isAuthoringServerRunning: true }, 'quit'],
    [{ hasPendingUpdate: true, needsManualInstallation: true }, 'quit'],
  ];
  for (const [facts, next] of cases) {
    expect(afterLastWindow({ ...usual, ...facts }), JSON.stringify(facts)).toBe(next);
  }
});

test('closing hides the window only where the user can bring it back', () => {
  const usual = { hasTray: false, isQuitting: false, hasPendingUpdate: false };
  const cases: [Partial<Parameters<typeof closeHides>[0]>, boolean][] = [
    [{ platform: 'darwin' }, true],
    [{ platform: 'darwin', isQuitting: true }, false],
    [{ platform: 'darwin', hasPendingUpdate: true }, false],
    [{ platform: 'win32', hasTray: true }, true],
    [{ platform: 'win32' }, false],
    [{ platform: 'linux', hasTray: true }, false],
  ];
  for (const [facts, hides] of cases) {
    const all = { platform: 'linux' as const, ...usual, ...facts };
    expect(closeHides(all), JSON.stringify(facts)).toBe(hides);
  }
});
