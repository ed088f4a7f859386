import { readFileSync } from 'node:fs';
import { renderApiGuide } from '../../../contracts/guides/api-guide.ts';

const readGuide = (path: string) =>
  readFileSync(new URL(`../../../resources/agent/${path}`, import.meta.url), 'utf8');

/** What every author of an app has to know. The main chat's agent reads the same guides. */
export function renderAppGuides(): string {
  return [readGuide('guides/APP_RULES.md'), readGuide('DESIGN.md'), renderApiGuide()]
    .map((guide) => guide.trim())
    .join('\n\n');
}
