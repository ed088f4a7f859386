import { expect, test } from 'vitest';
import { emptyPrompt, type KivoAppEntry, type KivoAppPackage } from '../../store/apps/app-entry.ts';
import { resolveLegacyId } from './legacy-identity.ts';

const id = 'app.local.notes';
const packageOf = (
  name: KivoAppPackage['manifest']['name'],
  dna_id?: string,
  id = 'app.local.notes',
): KivoAppPackage => ({
  manifest: { id, name },
  meta: { dna_id },
  prompt: emptyPrompt(),
});

test('a single-file package replaces an app of the same id only if it is the same app', () => {
  const resolve = (incoming: KivoAppPackage, installed?: KivoAppPackage) =>
    resolveLegacyId(
      { package: incoming },
      () => installed && ({ package: installed } as KivoAppEntry),
    );
  expect(resolve(packageOf('Notes'))).toEqual({ id });
  expect(resolve(packageOf('Diary', 'a'), packageOf('Notes', 'a'))).toEqual({ id });
  expect(resolve(packageOf({ en: 'notes ' }, 'a'), packageOf('Notes'))).toEqual({ id });

  const others = [packageOf('Notes', 'b'), packageOf('Diary')].map((incoming) =>
    resolve(incoming, packageOf('Notes', 'a')),
  );
  for (const { id: besideId, sharesIdWith } of others) {
    expect(besideId).toMatch(/^app\.local\.notes-\w+$/);
    expect(sharesIdWith?.package.manifest.name).toBe('Notes');
  }
  for (const reserved of ['browser', 'main-chat']) {
    expect(resolve(packageOf('Nice', 'a', reserved)).id).toMatch(`${reserved}-`);
  }
});
