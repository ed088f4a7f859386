// What the agent is taught lies in `resources/agent`. The engine reads its own copies in the
// workspace, so each start brings these up to date.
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

/** Who the agent is and how it works, in every run. */
export function readSystemPrompt(): Promise<string> {
  return readFile(join(textsDir, 'system-prompt.md'), 'utf8');
}

/** Skills and patterns. A file that can't be brought up to date is logged and never fails a start. */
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

/** The design guide, at each place where the engine may look for it. */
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
      // Its predecessor would still be found by name.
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
