import type { BuildStep } from './builder.ts';
import { presetsStep } from './presets.ts';
import { shareVisitorSteps } from './share-visitor.ts';
import { sharedLibrariesStep } from './shared-libraries.ts';
import { viteStep } from './vite-step.ts';

/** Everything that is built, in order. Each step fills `build/<name>/`. */
export const buildSteps: BuildStep[] = [
  sharedLibrariesStep,
  presetsStep,
  ...shareVisitorSteps(),
  viteStep('pages', 'vite.config.ts', ['src/**', 'scripts/build/start-chunks.ts']),
  viteStep('chat-page', 'sdk-iframe/vite.config.ts', ['sdk-iframe/{page,runtime}/**']),
];
