// The document that tells an AI tool how to operate or change an app.
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import {
  type ExportedTool,
  isSkillFile,
  readAgentSettings,
  readExportedTools,
} from '../../../contracts/manifest/app-agent.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';

const howToUse = [
  '- This skill describes what the app does, what data/tools it exposes, and how an AI tool should create or operate this Kivo app.',
  '- In your AI tool, type `/kivoapp` and include this skill when creating or modifying the app.',
  '- Creation/edit output must declare the app Agent only in `manifest.agent`: `manifest.agent.enabled=true`, `manifest.agent.visible=true`, useful `mention_aliases`, `skill`, and any app-specific `system_prompt`.',
  '- Tool capabilities must be declared in `manifest.exports[]` as MCP tools with `kind`, `mcp_instruction`, `ui_tooltip`, and `inputSchema`.',
  '- Do not add app-bundled chat UI, `@kivostrell/agent-client`, `ChatPanel`, `agent_ui`, or `kivoagent_invoke` for platform-owned Agent chat.',
];

const agentBehavior = [
  '- Prefer MCP tools over guessing.',
  '- Explain missing permissions or unavailable tools clearly.',
  '- Use A2A mentions for cross-chat routing: `@main` for the main chat and app mentions for platform-owned app agents.',
];

const noTools =
  'No MCP tools are declared yet. A generated app with agent chat should declare at least one useful read or write export.';

/** The manifest's own skill text, or else one generated from its fields. */
export function buildPlatformAppSkillMarkdown(
  manifest: KivoAppManifest,
  displayName: string,
  locale: Locale,
): string {
  const { skill, mentionAliases } = readAgentSettings(manifest);
  if (skill && !isSkillFile(skill)) return skill;
  const tools = readExportedTools(manifest);
  const mentions = mentionAliases.map((alias) => `\`@${alias}\``).join(', ');
  const purpose = resolveLocalizedString(manifest.description ?? '', toEngineLocale(locale));
  const facts = [
    `- appId: \`${manifest.id}\``,
    mentions && `- mentions: ${mentions}`,
    purpose && `- purpose: ${purpose}`,
  ];
  return [
    `# ${displayName} Skill`,
    facts.filter(Boolean).join('\n'),
    '## How To Use',
    howToUse.join('\n'),
    '## MCP Tools',
    ...(tools.length > 0 ? tools.map(describeTool) : [noTools]),
    '## Agent Behavior',
    agentBehavior.join('\n'),
  ].join('\n\n');
}

const describeTool = ({ name, kind, instruction, inputSchema }: ExportedTool) =>
  `### ${name}\n\n- kind: ${kind}\n- instruction: ${instruction}\n- input: \`${JSON.stringify(inputSchema)}\``;
