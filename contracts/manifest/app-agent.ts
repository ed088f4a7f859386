// What a manifest says about the app's own agent. Manifests are untrusted, so every field is checked.
import { isRecord, listOf, recordOf } from '../records.ts';

interface AppAgentSettings {
  enabled: boolean;
  isCollapsedByDefault: boolean;
  skill: string | undefined;
  systemPrompt: string | undefined;
  displayName: string | undefined;
  mentionAliases: string[];
  themeTokens: Record<string, unknown>;
}

export interface ExportedTool {
  name: string;
  kind: string;
  /** For the model. */
  instruction: string;
  /** For the user. */
  tooltip: string | undefined;
  inputSchema: Record<string, unknown>;
}

type AnyManifest = object | undefined;

const textOf = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;

export function readAgentSettings(manifest: AnyManifest): AppAgentSettings {
  const agent = recordOf(recordOf(manifest).agent);
  return {
    enabled: Boolean(agent.enabled),
    isCollapsedByDefault: agent.default_collapsed === true,
    skill: textOf(agent.skill),
    systemPrompt: textOf(agent.system_prompt),
    displayName: textOf(agent.display_name),
    mentionAliases: listOf(agent.mention_aliases).flatMap((alias) => textOf(alias) ?? []),
    themeTokens: recordOf(agent.theme_tokens),
  };
}

/** A manifest holds the text of the skill, or names the file in the app's folder that does. */
export const isSkillFile = (skill: string): boolean => /^[\w./-]+\.md$/i.test(skill);

export function readExportedTools(manifest: AnyManifest): ExportedTool[] {
  return listOf(recordOf(manifest).exports).flatMap((entry) => {
    const { kind, mcp_instruction, description, ui_tooltip, inputSchema } = recordOf(entry);
    const name = textOf(recordOf(entry).name);
    if (!name) return [];
    const tooltip = textOf(ui_tooltip);
    return {
      name,
      // As in the consent rule: a tool that doesn't say that it only reads may write.
      kind: textOf(kind) ?? 'write',
      instruction: textOf(mcp_instruction) ?? textOf(description) ?? tooltip ?? name,
      tooltip,
      inputSchema: isRecord(inputSchema) ? inputSchema : { type: 'object', properties: {} },
    };
  });
}
