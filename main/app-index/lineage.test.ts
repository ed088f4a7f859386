import { expect, test } from 'vitest';
import { sampleFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import {
  buildForkManifestWrite,
  continueLineage,
  ensureDnaIdentity,
  readLineage,
} from './lineage.ts';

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

test('what an agent writes keeps the lineage of its app, and takes none from another app', async () => {
  await useTemporaryUserData();
  const write = (appId: string, meta?: object, mode?: 'main') => {
    const folder = resolveAppDir(appId, mode);
    writeFiles(folder, sampleFiles({ id: appId, meta }));
    return folder;
  };
  const settle = async (appId: string, meta?: object) => {
    await continueLineage(write(appId, meta), appId, { isOwnWork: true });
    return readLineage(resolveAppDir(appId));
  };
  const pantry = { dna_id: 'pantry', variant_id: 'ours' };
  write('pantry', pantry, 'main');
  const fork = { dna_id: 'pantry', variant_id: 'forked' };
  for (const [written, kept] of [
    [undefined, pantry],
    [{ dna_id: 'invented', variant_id: 'invented' }, pantry],
    [fork, fork],
  ]) {
    expect(await settle('pantry', written)).toEqual(kept);
  }
  const copied = await settle('garage', pantry);
  expect(copied).toEqual({ dna_id: expect.any(String), variant_id: expect.any(String) });
  expect(copied.dna_id).not.toBe('pantry');
});
