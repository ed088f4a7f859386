import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import type { BuildStep } from './builder.ts';

/** What any page may import. */
const sharedSources = [
  'contracts/**',
  'packages/*/src/**',
  'resources/catalog-fallback.json',
  'package.json',
  'package-lock.json',
];

/** Builds the pages of one Vite configuration. */
export function viteStep(name: string, configFile: string, sources: string[]): BuildStep {
  return {
    name,
    sources: ['scripts/build/vite-step.ts', configFile, ...sources, ...sharedSources],
    // In a child process: `npm start` goes on to run the desktop in this one.
    build: async (outDir) => {
      const options = ['--config', configFile, '--outDir', resolve(outDir), '--logLevel', 'warn'];
      const vite = ['node_modules/vite/bin/vite.js', 'build', ...options];
      // Else a NODE_ENV of the user's shell or of a test puts React's slow development build in.
      const env = { ...process.env, NODE_ENV: 'production' };
      const { status } = spawnSync(process.execPath, vite, { stdio: 'inherit', env });
      if (status !== 0) throw new Error(`Vite could not build ${name}.`);
    },
  };
}
