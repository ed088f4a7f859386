// The agent's prompts, skills and guides ship in `resources/agent`. The engine reads copies in its
// workspace, which are updated at each start.
import { globSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';

const textsDir = fileURLToPath(new URL('../../resources/agent/', import.meta.url));
const userGuidePath = fileURLToPath(new URL('../../docs/user-guide.md', import.meta.url));

/** Where the engine's `read_docs` finds a guide by its file name. */
const guidesDir = 'bundles/stable/devedide-guides';

const callGuideOf = (group: string) => `CALLS_${group}`;

const designDirs = [
  'bundles/stable/prompts',
  'bundles/experimental/prompts',
  'memory/seeds/prompts',
];

export const getBundledSkillsDir = () => join(textsDir, 'skills');

/** The system prompt of every run. */
export const systemPromptPath = join(textsDir, 'system-prompt.md');
export const readSystemPrompt = (): Promise<string> => readFile(systemPromptPath, 'utf8');

/**
 * Syncs skills, patterns and guides. A file that cannot be updated is logged and does not fail the start.
 */
export async function syncAgentTexts(workspaceDir: string): Promise<void> {
  const sync = async (target: string, read: () => string | Promise<string>) => {
    try {
      await writeWhenDifferent(join(workspaceDir, target), await read());
    } catch (error) {
      console.error(`[kivoagent] failed to sync ${target}: ${messageOf(error)}`);
    }
  };
  const shipped = (file: string) => () => readFile(join(textsDir, file), 'utf8');
  // Not imported at start-up: it brings all the schemas of the app bridge with it.
  const { callGroups, renderApiGuide, renderCallGroup } = await import(
    '../../contracts/guides/api-guide.ts'
  );
  const { completeAppRules } = await import('../../contracts/guides/journey-guide.ts');
  const files = globSync('{skills,patterns}/**/*.md', { cwd: textsDir });
  await Promise.all([
    ...files.map((file) => sync(file, shipped(file))),
    sync(`${guidesDir}/APP_RULES.md`, async () =>
      completeAppRules(await shipped('guides/APP_RULES.md')()),
    ),
    sync(`${guidesDir}/USER_GUIDE.md`, () => readFile(userGuidePath, 'utf8')),
    sync(`${guidesDir}/SANDBOX_CAPABILITIES.md`, () =>
      renderApiGuide(`\`read_docs\` and the name \`${callGuideOf('GROUP')}\``),
    ),
    ...callGroups.map((group) =>
      sync(`${guidesDir}/${callGuideOf(group)}.md`, () => renderCallGroup(group)),
    ),
  ]);
}

/** Syncs the design guide to every location where the engine may look for it. */
export async function syncWorkspaceDesignDoc(workspaceDir: string): Promise<void> {
  let text: string;
  try {
    text = await readFile(join(textsDir, 'DESIGN.md'), 'utf8');
  } catch (error) {
    console.error(`[kivoagent-design-sync] could not load DESIGN.md: ${messageOf(error)}`);
    return;
  }
  for (const designDir of designDirs) {
    const folder = join(workspaceDir, designDir);
    try {
      await writeWhenDifferent(join(folder, 'DESIGN.md'), text);
      // Remove the legacy guide, which would otherwise still be found by name.
      await rm(join(folder, 'DESIGN_GUIDE.md'), { force: true });
    } catch (error) {
      console.error(
        `[kivoagent-design-sync] failed to sync DESIGN.md in ${folder}: ${messageOf(error)}`,
      );
    }
  }
}

async function writeWhenDifferent(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const present = await readFile(path, 'utf8').catch(() => undefined);
  if (present !== text) await atomicWrite(path, text);
}
