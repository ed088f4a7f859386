import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import type { BuildStep } from './builder.ts';

const globalName = 'KivostrellShareE2E';
// Pages load the script as a module, where its variable is no property of `window`.
const footer = `typeof window<"u"&&${globalName}.installVisitorShareE2E(window);`;

/** Bundles the visitor's half of the encrypted channel. Sharing works without it. */
const step: BuildStep = {
  name: 'share-visitor',
  sources: ['main/share/e2e/*.ts', 'scripts/build/share-visitor.ts', 'package-lock.json'],
  async build(outDir) {
    try {
      const { build } = await import('esbuild');
      await build({
        entryPoints: ['main/share/e2e/visitor-noise.ts'],
        outfile: join(outDir, 'visitor-noise.js'),
        bundle: true,
        minify: true,
        format: 'iife',
        platform: 'browser',
        target: 'es2020',
        globalName,
        footer: { js: footer },
        logLevel: 'silent',
      });
    } catch (error) {
      console.warn(
        '[share-visitor-noise] build failed (chunk will NOT be served at runtime):',
        messageOf(error),
      );
      console.warn('[share-visitor-noise] Hint: are @noble/curves, ciphers and hashes installed?');
    }
  },
};

/** A skipped step is left out, so that it does not count as built. */
export function shareVisitorSteps(): BuildStep[] {
  if (process.env.KIVO_SKIP_SHARE_VISITOR !== '1') return [step];
  console.log('[share-visitor-noise] skipped (KIVO_SKIP_SHARE_VISITOR=1)');
  return [];
}
