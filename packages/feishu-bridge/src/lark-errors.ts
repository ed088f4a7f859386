export const LARK_ERROR = {
  APP_SCOPE_MISSING: 99991672,
  USER_SCOPE_INSUFFICIENT: 99991679,
  TOKEN_INVALID: 99991668,
  TOKEN_EXPIRED: 99991677,
} as const;

/** The message was recalled or deleted, the bot has left the chat, or the chat was dissolved. */
export const MESSAGE_TERMINAL_CODES: ReadonlySet<number> = new Set([
  230011, 231003, 230002, 232009,
]);

interface Reply {
  code?: unknown;
  msg?: unknown;
}

/** A failure is the platform's reply itself, or an HTTP error that carries it. */
type Failure = Reply & { message?: unknown; data?: Reply; response?: { data?: Reply } };

function repliesIn(error: unknown): (Reply | undefined)[] {
  const failure = error as Failure | undefined;
  return [failure, failure?.data, failure?.response?.data];
}

export function extractLarkApiCode(error: unknown): number | undefined {
  return repliesIn(error)
    .map((reply) => reply?.code)
    .find((code) => typeof code === 'number');
}

export function extractLarkApiMessage(error: unknown): string | undefined {
  return repliesIn(error)
    .map((reply) => reply?.msg)
    .find((text): text is string => typeof text === 'string' && text !== '');
}

/** Never empty. */
export function formatLarkError(error: unknown): string {
  const code = extractLarkApiCode(error);
  const own = typeof error === 'string' ? error : (error as Failure | undefined)?.message;
  const text = extractLarkApiMessage(error) ?? (typeof own === 'string' ? own : '');
  const suffix = code === undefined ? '' : ` (code ${code})`;
  return `${text || 'Feishu request failed'}${text.endsWith(suffix) ? '' : suffix}`;
}
