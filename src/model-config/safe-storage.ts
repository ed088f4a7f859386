// Secrets lie in the main process, which answers a refusal instead of failing.
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';

export async function safeEncryptStoreChecked(
  api: Pick<DesktopApi, 'safeEncryptStore'> | undefined,
  scope: string,
  key: string,
  value: string,
): Promise<void> {
  const answer = await api?.safeEncryptStore?.(scope, key, value);
  if (answer?.ok === false) throw new Error(answer.error || 'secure storage rejected write');
}

/** A bare text, or the text in `value`. */
export function unwrapDecrypted(answer: unknown): string | undefined {
  const value = answer && typeof answer === 'object' && 'value' in answer ? answer.value : answer;
  return typeof value === 'string' ? value : undefined;
}
