import { desktopAPI } from '../../desktop-api.ts';
import { t } from '../../store/translate.ts';

const OPERATION_TIMEOUT_MS = 60_000;

/** Throws the reason if it fails or takes too long. */
export async function performOnBranch(
  operation: 'merge' | 'discard',
  appId: string,
): Promise<void> {
  assertOk(await withTimeLimit(desktopAPI()?.appBranch?.[`${operation}Branch`]?.(appId)));
}

export function assertOk(reply: { ok: true } | { ok: false; reason: string } | undefined): void {
  if (!reply) throw new Error(t('branch.unavailable'));
  if (!reply.ok) throw new Error(reply.reason);
}

async function withTimeLimit<T>(reply: T | Promise<T>): Promise<T> {
  const limit = Promise.withResolvers<never>();
  const expire = () => limit.reject(new Error(t('branch.timedOut')));
  const timer = setTimeout(expire, OPERATION_TIMEOUT_MS);
  return Promise.race([reply, limit.promise]).finally(() => clearTimeout(timer));
}
