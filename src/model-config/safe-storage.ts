// Secrets are stored by the main process, which reports a failure in its reply instead of throwing.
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

/** Accepts a plain string or a `{ value }` reply. */
export function unwrapDecrypted(answer: unknown): string | undefined {
  const value = answer && typeof answer === 'object' && 'value' in answer ? answer.value : answer;
  return typeof value === 'string' ? value : undefined;
}
