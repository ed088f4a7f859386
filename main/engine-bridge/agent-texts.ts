// The agent's prompts, skills and guides ship in `resources/agent`. The engine reads copies in its
// workspace, which are updated at each start.
import { globSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';

const textsDir = fileURLToPath(new URL('../../resources/agent/', import.meta.url));

const designDirs = [
  'bundles/stable/prompts',
  'bundles/experimental/prompts',
  'memory/seeds/prompts',
];

/** The system prompt of every run. */
export function readSystemPrompt(): Promise<string> {
  return readFile(join(textsDir, 'system-prompt.md'), 'utf8');
}

/**
 * Syncs skills and patterns. A file that cannot be updated is logged and does not fail the start.
 */
export async function syncAgentTexts(workspaceDir: string): Promise<void> {
  const files = globSync('{skills,patterns}/**/*.md', { cwd: textsDir });
  await Promise.all(
    files.map(async (file) => {
      try {
        const text = await readFile(join(textsDir, file), 'utf8');
        await writeWhenDifferent(join(workspaceDir, file), text);
      } catch (error) {
        console.error(`[kivoagent] failed to sync ${file}: ${messageOf(error)}`);
      }
    }),
  );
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
