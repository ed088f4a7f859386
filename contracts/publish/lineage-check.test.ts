import { expect, test } from 'vitest';
import { validateLineage } from './lineage-check.ts';

test('missing lineage ids are warnings, malformed ones errors', () => {
  const ids = { dna_id: crypto.randomUUID(), variant_id: crypto.randomUUID() };
  const cases: [object, boolean, string[]][] = [
    [{ ...ids, forked_from: null }, true, []],
    [{}, true, ['Missing dna_id', 'Missing variant_id']],
    [{ ...ids, dna_id: '' }, false, ['dna_id must be a valid UUID v4']],
    [{ ...ids, forked_from: {} }, false, ['forked_from.variant_id is required']],
    [
      { ...ids, forked_from: { variant_id: ids.variant_id, package_hash: '' } },
      false,
      ['cannot equal own variant_id', 'package_hash must be a non-empty string'],
    ],
  ];
  for (const [meta, valid, messages] of cases) {
    const issues = messages.map((text) => ({ message: expect.stringContaining(text) }));
    expect(validateLineage(meta)).toMatchObject({ valid, issues });
  }
});
