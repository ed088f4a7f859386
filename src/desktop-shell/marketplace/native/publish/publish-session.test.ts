import { expect, onTestFinished, test, vi } from 'vitest';
import type { KivoAppEntry } from '../../../../store/apps/app-entry.ts';
import { publishSession as session } from './publish-session.ts';

test('a publish goes on when the user leaves its page, and the next visit shows its outcome', async () => {
  const reply = Promise.withResolvers<object>();
  vi.stubGlobal('desktopAPI', { marketplacePreparePackage: () => reply.promise });
  onTestFinished(() => void vi.unstubAllGlobals());
  const manifest = { id: 'app.a', name: 'A', version: '1.0.0' };
  const publishing = session.publish({ package: { manifest } } as KivoAppEntry);
  session.update('app.b', { changelog: 'A draft for the version of today' });
  session.leave();
  const statesOf = () => [...session.state.getState().apps].map(([id, { status }]) => [id, status]);
  expect(statesOf()).toEqual([['app.a', { kind: 'publishing' }]]);
  reply.resolve({ ok: false, error: 'The disk is full' });
  await publishing;
  expect(statesOf()).toEqual([['app.a', { kind: 'error', error: 'The disk is full' }]]);
});
