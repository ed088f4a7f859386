// Adds the /kivoapp slash command to the user's AI coding tools.
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { CliError, usageError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { MANAGED_MARKER, renderInstallableSkill } from '../skill.ts';

/** A tool counts as present when its settings folder is in the home folder. None is ever run. */
const aiTools = [
  { tool: 'claude-code', settings: '.claude', commands: 'commands' },
  { tool: 'cursor', settings: '.cursor', commands: 'commands' },
  { tool: 'windsurf', settings: join('.codeium', 'windsurf'), commands: 'global_workflows' },
];

export const setup: Run = async (args) => {
  const [wanted = ''] = args.positionals;
  const found = aiTools.filter(({ settings }) => existsSync(join(homedir(), settings)));
  const nothingFound = 'No AI coding tool was found.';
  if (args.has('--list')) {
    const detected = found.map(({ tool }) => tool);
    return { data: { detected }, text: detected.join('\n') || nothingFound };
  }
  const choices = ['all', ...aiTools.map(({ tool }) => tool)];
  if (!choices.includes(wanted)) throw usageError(`name one of ${choices.join(', ')}, or --list`);
  const chosen = found.filter(({ tool }) => wanted === 'all' || wanted === tool);
  if (wanted !== 'all' && chosen.length === 0) {
    throw new CliError('E_NOT_FOUND', `${wanted} was not found. Start it once, then try again.`);
  }
  const configured = await Promise.all(
    chosen.map(async ({ tool, settings, commands }) => {
      const filePath = join(homedir(), settings, commands, 'kivoapp.md');
      const status = await writeSkill(filePath).catch(({ code }) => `failed_${code}`);
      return { tool, status, filePath };
    }),
  );
  const lines = configured.map(({ tool, status, filePath }) => `${tool}: ${status} (${filePath})`);
  return { data: { configured }, text: lines.join('\n') || nothingFound };
};

async function writeSkill(path: string): Promise<string> {
  const skill = `${renderInstallableSkill()}\n`;
  const current = existsSync(path) ? await readFile(path, 'utf8') : undefined;
  // A file without the marker is the user's own.
  if (current === skill || current?.includes(MANAGED_MARKER) === false) return 'already_configured';
  await mkdir(dirname(path), { recursive: true });
  await atomicWrite(path, skill);
  return 'configured';
}
