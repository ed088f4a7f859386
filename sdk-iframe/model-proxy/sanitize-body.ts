// Rewrites an agent's request into one that a compatible gateway handles well.
import { createHash } from 'node:crypto';
import { isRecord } from '../../contracts/records.ts';

/** In characters. Above the largest file that the built-in agent reads at once. */
export const AUTHORING_PROXY_TOOL_RESULT_TEXT_LIMIT = 120_000;

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** A stable id in UUID form that reveals nothing of its seed. */
export const safeAnthropicProxyUserId = (seed: string): string =>
  sha256(`kivostrell-proxy:${seed}`).replace(
    /^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/,
    '$1-$2-4$3-8$4-$5',
  );

export function sanitizeAnthropicProxyBody(body: unknown, model: string, token: string): unknown {
  if (!isRecord(body)) return body;
  // With thinking on, several gateways stream so long before any output that a run looks stalled.
  const { thinking: _thinking, ...clean } = body;
  if (model && typeof clean.model === 'string') clean.model = model;
  if (isRecord(clean.metadata) && 'user_id' in clean.metadata) {
    clean.metadata = { ...clean.metadata, user_id: safeAnthropicProxyUserId(token) };
  }
  if (Array.isArray(clean.messages)) {
    clean.messages = clean.messages.map((message) =>
      isRecord(message) && Array.isArray(message.content)
        ? { ...message, content: message.content.map(sanitizeProxyToolResultBlock) }
        : message,
    );
  }
  return clean;
}

function sanitizeProxyToolResultBlock(block: unknown): unknown {
  if (!isRecord(block) || block.type !== 'tool_result') return block;
  const { content } = block;
  if (typeof content === 'string') return { ...block, content: compactProxyToolText(content) };
  if (!Array.isArray(content)) return block;
  const items = content.map((item) =>
    isRecord(item) && item.type === 'text' && typeof item.text === 'string'
      ? { ...item, text: compactProxyToolText(item.text) }
      : item,
  );
  return { ...block, content: items };
}

function compactProxyToolText(text: string): string {
  const chars = text.length;
  if (looksLikeBinaryToolText(text)) {
    const content = '[tool_result binary-like text omitted by KivoStrell proxy]';
    return JSON.stringify({ content, chars, sha256: sha256(text), truncated: true });
  }
  if (chars <= AUTHORING_PROXY_TOOL_RESULT_TEXT_LIMIT) return text;
  // Gateways reject half a surrogate pair.
  const start = text.slice(0, AUTHORING_PROXY_TOOL_RESULT_TEXT_LIMIT).toWellFormed();
  return `${start}\n\n[tool_result truncated by KivoStrell proxy: chars=${chars} sha256=${sha256(text)}]`;
}

/** Over a tenth of its start is undecodable bytes, or control characters that text does not use. */
function looksLikeBinaryToolText(text: string): boolean {
  const sample = text.slice(0, 4_096);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  const odd = sample.match(/[\0-\x08\x0e-\x1a\x1c-\x1f\ufffd]/g)?.length ?? 0;
  return odd >= 4 && odd > sample.length / 10;
}
