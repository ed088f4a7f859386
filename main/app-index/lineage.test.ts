import { expect, test } from 'vitest';
import { writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { buildForkManifestWrite, ensureDnaIdentity } from './lineage.ts';

test('an app gets its ids once, and editing it on the same device does not fork it', async () => {
  const folder = await useTemporaryUserData();
  writeFiles(folder, { 'manifest.json': '{"schema_version":2}' });
  const lineage = await ensureDnaIdentity(folder);
  expect(Object.keys(lineage)).toEqual(['dna_id', 'variant_id']);
  expect(await ensureDnaIdentity(folder)).toEqual(lineage);
  expect(buildForkManifestWrite(folder)).toEqual({ forkResult: { forked: false } });
});

test.for(['meta', 'package_meta'])('a foreign variant in %s forks exactly once', async (key) => {
  const folder = await useTemporaryUserData();
  const foreign = { dna_id: 'family', variant_id: 'theirs' };
  writeFiles(folder, { 'manifest.json': JSON.stringify({ schema_version: 2, [key]: foreign }) });
  expect(await ensureDnaIdentity(folder)).toEqual(foreign);

  const { forkResult, manifestWrite } = buildForkManifestWrite(folder);
  writeFiles(folder, { [manifestWrite?.relativePath ?? '']: manifestWrite?.content ?? '' });
  expect(await ensureDnaIdentity(folder)).toEqual({
    dna_id: 'family',
    variant_id: forkResult.variant_id,
    forked_from: { variant_id: 'theirs' },
  });
  expect(buildForkManifestWrite(folder).forkResult.forked).toBe(false);
});
