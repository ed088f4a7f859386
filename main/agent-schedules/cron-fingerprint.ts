// The fingerprint of a tool's declaration, by which a scheduled run notices that it has changed.
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalJson } from '../../contracts/canonical-json.ts';
import {
  type ComputeResult,
  type CronPreauthErrorCode,
  type CronPreauthFailure,
  MAX_SIDE_EFFECT_TAG_LENGTH,
} from '../../contracts/ipc/runtime.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { APP_MCP_SIDECAR } from '../install/app-mcp.ts';

interface ToolLocation {
  appId: string;
  installDir: string;
  toolName: string;
}

export const preauthFailure = (
  code: CronPreauthErrorCode,
  message: string,
): CronPreauthFailure => ({ ok: false, error: { code, message } });

export function computeCronPreauthFingerprint(
  options: ToolLocation & { sideEffectTag: string },
): ComputeResult {
  const side_effect_tag = options.sideEffectTag.trim();
  if (!side_effect_tag || side_effect_tag.length > MAX_SIDE_EFFECT_TAG_LENGTH) {
    const message = 'side_effect_tag must be 1–200 chars after trim';
    return preauthFailure('SIDE_EFFECT_TAG_INVALID', message);
  }
  const found = findDeclaration(options);
  if (!found.ok) return found;
  const schema_hash = createHash('sha256').update(canonicalJson(found.tool)).digest('hex');
  return { ok: true, fingerprint: { tool_name: options.toolName, schema_hash, side_effect_tag } };
}

/** The declaration that the install generated from the app's exports. */
export function findDeclaration({
  appId,
  installDir,
  toolName,
}: ToolLocation): { ok: true; tool: Record<string, unknown> } | CronPreauthFailure {
  const path = join(installDir, APP_MCP_SIDECAR);
  if (!existsSync(path)) {
    const message = `app-mcp.json not found for ${appId} — install may predate rev3 or app declares no exports[]`;
    return preauthFailure('SIDECAR_MISSING', message);
  }
  let slot: { expose?: { tools?: unknown } } | undefined;
  try {
    slot = JSON.parse(readFileSync(path, 'utf8'))?.mcp?.internalProvides?.[0];
  } catch (error) {
    return preauthFailure('SIDECAR_PARSE_FAILED', `parse ${path} failed: ${messageOf(error)}`);
  }
  if (!slot) {
    const message = `${appId} has no mcp.internalProvides[0] in sidecar — re-install to regenerate`;
    return preauthFailure('CODEGEN_SLOT_MISSING', message);
  }
  const tools = [slot.expose?.tools].flat().filter(isRecord);
  const tool = tools.find(({ name }) => name === toolName);
  if (tool) return { ok: true, tool };
  return preauthFailure('TOOL_NOT_FOUND', `tool "${toolName}" not found in ${appId} codegen slot`);
}
