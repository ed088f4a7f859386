import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { BuildStep } from './builder.ts';

const sourceDir = 'resources/presets';

/** Packs each preset app. Installed ones are upgraded only if its manifest's version is raised. */
export const presetsStep: BuildStep = {
  name: 'presets',
  sources: [`${sourceDir}/**`, 'contracts/package/**'],
  async build(outDir) {
    const { packAppDir } = await import('../../contracts/package/zip/pack.ts');
    for (const name of await readdir(sourceDir)) {
      if (name.startsWith('.')) continue;
      await writeFile(join(outDir, `${name}.kivo`), await packAppDir(join(sourceDir, name)));
    }
  },
};
