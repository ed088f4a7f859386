// Describes an installed app to its own agent.
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import {
  isSkillFile,
  readAgentSettings,
  readExportedTools,
} from '../../contracts/manifest/app-agent.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { readProviders } from '../mcp-proxy/tool-declarations.ts';
import { APP_CURRENT_DOCUMENT_HOST_TOOL_CONTEXT, SNAPSHOT_TOOL } from '../office/entry.ts';

export const MAX_APP_CONTEXT_CHARS = 32_000;
const maxDocumentChars = 12_000;

const executionContract = `- The host has already loaded this app's context: its skill docs, manifest exports, public MCP declarations, handlers and declared capabilities.
- Do not re-read the app's package or source files unless this context calls them unreadable or truncated, or the user asks you to inspect or debug the implementation.
- The current app docs and tools override stale chat history.
- App first: for every step (read, write, action, status, verification), first look for a tool of this app. An exported tool's name carries the app's prefix, as in "notes__search".
- Fall back to other tools only when the app has no suitable one or its docs delegate the capability, and say why when it matters. For work beyond your tools, the user can write "@main" to ask the main chat.
- App tools are authoritative for app state, data, selected or visible targets and side effects. Do not infer app state from files while a state or snapshot tool exists.
- Phrases such as "this", "here", "inside this", "current", "active", "这里", "这个", "这里面", "当前" and "打开的" mean the active app state, not the package or workspace.
- For the current file, document, page, meeting, selection or visible state, first call the app's snapshot or current-state tool if one is listed under the exports.
- For edits, translations, automation or data changes, identify the target through the app's docs and tools, perform the real action, and verify it with a read, snapshot or status tool before you report completion.
- Never invent tool names. Without a safe tool, explain the limitation and the closest safe next step.
- Ask a clarifying question only when docs and tools cannot identify the target, or when the action is destructive and the app requires confirmation.`;

const unreadableManifest =
  'manifest.json was not readable from the installed app directory; rely on registered runtime tools and ask only if required.';

export async function resolveInstalledAppAgentContext(
  appId: string,
  appDir: string,
): Promise<string> {
  const manifest = readServedManifest(appDir);
  const { name, version, description, capabilities } = manifest ?? {};
  const { skill, systemPrompt } = readAgentSettings(manifest);
  const tools = readExportedTools(manifest);
  const { publicProvides } = readProviders(appDir);
  const sections: [heading: string, body: string | false | undefined][] = [
    ['Embedded App Execution Contract', executionContract],
    ['Installed App Manifest', JSON.stringify({ appId, name, version, description, capabilities })],
    ['App Instructions', systemPrompt],
    ['App Skill / Docs', await readSkill(appDir, skill)],
    [
      'Manifest Exports (SDK Tools)',
      tools.map((tool) => `- ${tool.name} (${tool.kind}): ${tool.instruction}`).join('\n'),
    ],
    [
      'Current Document Tools',
      tools.some((tool) => tool.name === SNAPSHOT_TOOL) && APP_CURRENT_DOCUMENT_HOST_TOOL_CONTEXT,
    ],
    ['Public App MCP Declaration', publicProvides.length > 0 && JSON.stringify(publicProvides)],
    ['handlers.json', await readDocument(appDir, 'handlers.json')],
    ['App Docs Status', !manifest && unreadableManifest],
  ];
  const context = sections
    .flatMap(([heading, body]) => (body ? `## ${heading}\n${body}` : []))
    .join('\n\n');
  return context.length > MAX_APP_CONTEXT_CHARS
    ? `${context.slice(0, MAX_APP_CONTEXT_CHARS)}\n\n[app context truncated]`
    : context;
}

async function readSkill(appDir: string, skill = 'SKILL.md'): Promise<string | undefined> {
  return isSkillFile(skill) ? readDocument(appDir, skill) : skill;
}

async function readDocument(appDir: string, path: string): Promise<string | undefined> {
  if (!isReallyWithin(appDir, resolve(appDir, path))) return undefined;
  const text = await readFile(join(appDir, path), 'utf8').catch(() => '');
  return text.length > maxDocumentChars ? `${text.slice(0, maxDocumentChars)}\n[truncated]` : text;
}
