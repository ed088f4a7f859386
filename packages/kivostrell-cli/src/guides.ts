import { readFileSync } from 'node:fs';
import { renderApiGuide } from '../../../contracts/guides/api-guide.ts';
import { completeAppRules } from '../../../contracts/guides/journey-guide.ts';

const readGuide = (path: string) =>
  readFileSync(new URL(`../../../resources/agent/${path}`, import.meta.url), 'utf8');

/** What every author of an app has to know. The main chat's agent reads the same guides. */
export const renderAppGuides = () => joinGuides(renderApiGuide());

/** For the first message of a run: every request of the run carries it. */
export const renderRunGuides = () =>
  joinGuides(renderApiGuide('`"$KIVOSTRELL_NODE" "$KIVOSTRELL_CLI" rules --calls GROUP`'));

function joinGuides(apiGuide: string): string {
  return [completeAppRules(readGuide('guides/APP_RULES.md')), readGuide('DESIGN.md'), apiGuide]
    .map((guide) => guide.trim())
    .join('\n\n');
}
