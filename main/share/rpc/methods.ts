// What a visitor's call does once it is admitted.
import type { ShareMethod } from '../../../contracts/share/rpc.ts';
import { ShareCallError } from '../call-error.ts';
import type { VisitorStorage } from '../databases.ts';
import type { Change } from '../state-changes.ts';

const done = { ok: true };

/** Far more than visitors can make while one of them waits for an answer. */
const MAX_RECENT_SAVES = 10_000;
/**
 * The latest saves of the common states, and the revisions that they led to. A visitor who missed the
 * answer sends the save again, and by then others may have saved.
 */
const recentSaves = new Map<string, string>();

/** The state snapshot is common to all visitors; every other key belongs to one session. */
export function invokeMethod(
  method: ShareMethod,
  args: Record<string, unknown>,
  { appId, sessionId, storage }: { appId: string; sessionId: string; storage: VisitorStorage },
): unknown {
  const namespace = `${appId}::${sessionId}::`;
  const storedKey = () => {
    const key = typeof args.key === 'object' ? '' : String(args.key ?? '');
    if (key === '') throw new Error(`${method}: missing \`key\``);
    return namespace + key;
  };
  switch (method) {
    case 'loadData':
      return typeof args.since === 'string'
        ? storage.getChanges(appId, args.since)
        : storage.getState(appId).value;
    case 'mutateState': {
      const { value = null, change, revision, saveId } = args;
      if (typeof revision !== 'string') {
        storage.changeState(appId, { to: value });
        return done;
      }
      const save = `${namespace}${Number(saveId)}`;
      const earlier = recentSaves.get(save);
      if (earlier) return { ...done, revision: earlier };
      if (revision !== storage.getState(appId).revision) {
        throw new ShareCallError('STALE_STATE', 'another visitor has saved since');
      }
      const next = storage.changeState(appId, change as Change);
      recentSaves.set(save, next);
      const [oldest = ''] = recentSaves.keys();
      if (recentSaves.size > MAX_RECENT_SAVES) recentSaves.delete(oldest);
      return { ...done, revision: next };
    }
    case 'storage.get':
      return storage.get(appId, storedKey());
    case 'storage.set':
      storage.set(appId, storedKey(), args.value);
      return done;
    case 'storage.remove':
      storage.remove(appId, storedKey());
      return done;
    case 'storage.list': {
      const prefix = typeof args.prefix === 'string' ? args.prefix : '';
      return storage.list(appId, namespace + prefix).map((key) => key.slice(namespace.length));
    }
  }
}
