// Builds the system instructions: the base prompt, the working folder, the skill and the run's
// context.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunRequest } from '../interface.ts';
import { mainChatId } from '../tools/places.ts';
import { textOf } from './message-text.ts';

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
  model: string,
): Promise<string> {
  const { appId, appDir, workspaceDir, op } = request;
  // Asked which one it is, a model names one that it has read about.
  const parts = [systemPrompt ?? defaultPrompt, `You run on the model ${model}.`];
  if (op === 'app-chat') {
    parts.push(`You are speaking inside the app ${appId}.`);
  } else if (request.askAtDesktop) {
    // The run of a messenger, which cannot change apps.
    parts.push(`Your folder is ${appDir}.`);
  } else {
    const skill = namedSkill(request) ?? skillOfOp[op];
    parts.push(
      appId === mainChatId ? mainChatPlace(appDir) : appPlace(appId, appDir),
      skill ? await readSkill(workspaceDir, skill) : await listSkills(workspaceDir),
    );
  }
  if (request.appAgentInstructions) parts.push(request.appAgentInstructions);
  if (request.systemContext) parts.push(request.systemContext);
  if (request.appData) parts.push(`The app’s data:\n${JSON.stringify(request.appData)}`);
  return parts.filter(Boolean).join('\n\n');
}

const appPlace = (appId: string, appDir: string) =>
  `The app you work on is ${appId}. Your folder is the app’s: ${appDir}.`;

const mainChatPlace = (dir: string) =>
  `This is the main chat. It belongs to no app. Your folder is ${dir}: what you make for the user outside of apps lies there. Name the files of an app in full, as in \`apps/app.local.app-tea-timer/index.html\`. A new app gets an id that no other app has: \`app.local.app-\` and one to three short English words, joined by hyphens.`;

const defaultPrompt =
  'You are the agent of a desktop program in which users build small web apps by talking to you. Work with your tools until the job is done, then say briefly what you did, in the user’s language.';

/** The shell can select a skill with a request marker in the message. */
function namedSkill({ message }: RunRequest): string | undefined {
  // A marker that is never closed is matched too, or each further one would search to the end again.
  const [, payload = '', end] = /<!--KIVOSTRELL_REQUEST:(.*?)(-->|$)/s.exec(textOf(message)) ?? [];
  return end ? /"skill"\s*:\s*"([\w-]+)"/.exec(payload)?.[1] : undefined;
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
  return `Before you make, change or repair an app, read the guide for that work with \`read_file\`:\n${known.join('\n')}`;
}
