// What the model is told before the user's word: who it is, how this kind of run works, what it
// remembers.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunRequest } from '../interface.ts';

const skillOfOp: Readonly<Record<string, string>> = {
  create: 'kivostrell-build',
  convert: 'kivostrell-build',
  update: 'kivostrell-update',
  debug: 'kivostrell-debug',
  monitor: 'kivostrell-monitor',
};

export async function systemInstructions(
  request: RunRequest,
  systemPrompt: string | undefined,
): Promise<string> {
  const { appId, appDir, workspaceDir, op } = request;
  const parts = [systemPrompt ?? usualPrompt];
  if (op === 'app-chat') {
    parts.push(`You are speaking inside the app ${appId}.`);
  } else {
    const skill = namedSkill(request) ?? skillOfOp[op];
    parts.push(
      `The app you work on is ${appId}. Its folder is ${appDir}.`,
      skill ? await readSkill(workspaceDir, skill) : await listSkills(workspaceDir),
    );
  }
  if (request.appAgentInstructions) parts.push(request.appAgentInstructions);
  if (request.systemContext) parts.push(request.systemContext);
  if (request.appData) parts.push(`The app’s data:\n${JSON.stringify(request.appData)}`);
  return parts.filter(Boolean).join('\n\n');
}

const usualPrompt =
  'You are the agent of a desktop program in which people build small web apps by talking to you. Work with your tools until the job is done, then say briefly what you did, in the user’s language.';

/** The shell can send a run to a skill with a marker before the text. */
function namedSkill({ message }: RunRequest): string | undefined {
  const text = typeof message === 'string' ? message : '';
  const payload = /<!--KIVOSTRELL_REQUEST:(.*?)-->/s.exec(text)?.[1];
  const skill = /"skill"\s*:\s*"([\w-]+)"/.exec(payload ?? '')?.[1];
  return skill;
}

const skillPath = (workspaceDir: string, skill: string) =>
  join(workspaceDir, 'skills', skill, 'SKILL.md');

async function readSkill(workspaceDir: string, skill: string): Promise<string> {
  const text = await readFile(skillPath(workspaceDir, skill), 'utf8').catch(() => '');
  return text.replace(/^---\n[\s\S]*?\n---\n/, '').trim();
}

async function listSkills(workspaceDir: string): Promise<string> {
  const names = await readdir(join(workspaceDir, 'skills')).catch(() => []);
  const lines = await Promise.all(
    names.map(async (name) => {
      const text = await readFile(skillPath(workspaceDir, name), 'utf8').catch(() => '');
      const description = /^description:\s*(.+)$/m.exec(text)?.[1];
      return text && `- skills/${name}/SKILL.md${description ? `: ${description}` : ''}`;
    }),
  );
  const known = lines.filter(Boolean);
  if (known.length === 0) return '';
  return `Before such work, read the guide for it with read_file:\n${known.join('\n')}`;
}
