import { expect, onTestFinished, test, vi } from 'vitest';
import {
  ensureDnaIdentity,
  forkVariantIfNeeded,
  isLocalVariant,
  MAX_LOCAL_VARIANTS,
} from './lineage.ts';

test('only foreign variants fork, and a full list drops its oldest entry', () => {
  let stored = JSON.stringify(Array.from({ length: MAX_LOCAL_VARIANTS }, (_, id) => `${id}`));
  vi.stubGlobal('localStorage', {
    getItem: () => stored,
    setItem: (_key: string, value: string) => (stored = value),
  });
  onTestFinished(() => void vi.unstubAllGlobals());

  const own = ensureDnaIdentity();
  expect(forkVariantIfNeeded(own)).toBe(own);
  expect(['0', '1'].map(isLocalVariant)).toEqual([false, true]);

  const fork = forkVariantIfNeeded({ dna_id: 'family', variant_id: 'theirs', package_hash: 'h' });
  expect(fork).toMatchObject({
    dna_id: 'family',
    forked_from: { variant_id: 'theirs', package_hash: 'h' },
  });
  expect(forkVariantIfNeeded(fork)).toBe(fork);
});
