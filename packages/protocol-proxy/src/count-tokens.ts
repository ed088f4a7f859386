export const isCountTokensPath = (path: string) => /\/messages\/count_tokens\/?$/.test(path);

/** A local answer to a token-counting request, which few gateways support: four characters each. */
export function estimateInputTokens(request: unknown): number {
  const { system, messages } = (request ?? {}) as { system?: unknown; messages?: unknown };
  const contents = Array.isArray(messages) ? messages.map((message) => message?.content) : [];
  const length = [system, ...contents].reduce((sum, content) => sum + textLength(content), 0);
  return Math.max(1, Math.floor(length / 4));
}

function textLength(content: unknown): number {
  if (typeof content === 'string') return content.length;
  if (!Array.isArray(content)) return 0;
  const isText = (block: { type?: unknown; text?: unknown } | null) =>
    block?.type === 'text' && typeof block.text === 'string';
  return content.filter(isText).reduce((sum, block) => sum + block.text.length, 0);
}
