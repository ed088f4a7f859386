import { afterEach, expect, test, vi } from 'vitest';
import type {
  MarketplaceInstallProgress,
  MarketplaceInstallRequest,
} from '../../contracts/marketplace/records.ts';
import {
  INSTALL_COMPLETE_DWELL_MS,
  install,
  isTokenError,
  loadFamily,
  publishLocalApp,
  useMarketplaceStore,
} from './marketplace-store.ts';

const state = useMarketplaceStore.getState;
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('a family that the user has left does not replace the one they opened next', async () => {
  const slow = Promise.withResolvers<void>();
  vi.stubGlobal('desktopAPI', {
    async marketplaceGetFamily(family_id: string) {
      if (family_id === 'left') await slow.promise;
      return { ok: true, family: { family_id }, variants: [{ variant_id: 'v' }] };
    },
    marketplaceGetVariantReleases: async () => ({ ok: false, error: 'HTTP 500' }),
  });
  const left = loadFamily('left');
  await loadFamily('next');
  slow.resolve();
  await left;
  expect(state().familyDetail).toMatchObject({
    family: { family_id: 'next' },
    releasesByVariant: new Map([['v', []]]),
  });
});

test('an install follows only its own progress, and shows "done" for a moment', async () => {
  vi.useFakeTimers();
  const listeners = new Set<(progress: Partial<MarketplaceInstallProgress>) => void>();
  const reply = Promise.withResolvers<object>();
  vi.stubGlobal('desktopAPI', {
    marketplaceInstall: () => reply.promise,
    onMarketplaceInstallProgress(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  const percents = () => [...state().installProgress.values()].map(({ percent }) => percent);
  const installing = install({ release_id: 'ours' } as MarketplaceInstallRequest);
  for (const listener of listeners) {
    listener({ release_id: 'ours', percent: 40 });
    listener({ release_id: 'other', percent: 70 });
  }
  expect(percents()).toEqual([40]);
  reply.resolve({ ok: true });
  await vi.advanceTimersByTimeAsync(INSTALL_COMPLETE_DWELL_MS - 1);
  expect(percents()).toEqual([100]);
  await vi.advanceTimersByTimeAsync(1);
  await installing;
  expect([percents(), listeners.size]).toEqual([[], 0]);
});

test('apps are published one after the other', async () => {
  const steps: string[] = [];
  vi.stubGlobal('desktopAPI', {
    async marketplacePreparePackage(appId: string) {
      steps.push(`pack ${appId}`);
      return { ok: true, sha256: appId, version: '1.0.0' };
    },
    marketplacePublishDecide: async () => ({ ok: true, decision: { kind: 'create_family' } }),
    async marketplacePublishCreateRelease({ request }: { request: { artifact_sha256: string } }) {
      steps.push(`upload ${request.artifact_sha256}`);
      return { ok: false, error: 'refused' };
    },
  });
  const input = { version: '1.0.0', isVersionTyped: true, changelog: '', capabilities: [] };
  const publish = (appId: string) =>
    publishLocalApp({ ...input, appId, context: { title: appId } } as never);
  await Promise.all([publish('a'), publish('b')]);
  expect(steps).toEqual(['pack a', 'upload a', 'pack b', 'upload b']);
});

test.each([
  ['marketplace publisher token not set', true],
  ['The Token has EXPIRED', true],
  ['登录已过期', true],
  ['unexpected token in JSON', false],
  ['HTTP 401', false],
])('%j asks for a sign-in: %s', (error, expected) => expect(isTokenError(error)).toBe(expected));
