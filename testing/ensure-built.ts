import { buildIfChanged } from '../scripts/build/builder.ts';
import { buildSteps } from '../scripts/build/steps.ts';

/** For tests that use what is built, so that none passes on the last build. */
export const ensureBuilt = (name?: string) =>
  buildIfChanged(buildSteps.filter((step) => name === undefined || step.name === name));
