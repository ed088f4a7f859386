// What a visitor's call does once it is admitted.
import { hash } from 'node:crypto';
import { APP_STATE_KEY, type ShareMethod } from '../../../contracts/share/rpc.ts';
import { ShareCallError } from '../call-error.ts';
import type { VisitorStorage } from '../databases.ts';

const done = { ok: true };

/** The last save of each app's common state. A visitor who missed the answer sends it again. */
const lastSaves = new Map<string, string>();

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
    case 'loadData': {
      const value = storage.get(appId, APP_STATE_KEY);
      return args.withRevision === true ? { value, revision: revisionOf(value) } : value;
    }
    case 'mutateState': {
      const { value = null, revision } = args;
      if (typeof revision !== 'string') {
        storage.set(appId, APP_STATE_KEY, value);
        return done;
      }
      const [current, next] = [storage.get(appId, APP_STATE_KEY), value].map(revisionOf);
      const save = `${sessionId} ${revision} ${next}`;
      const isRepeated = current === next && lastSaves.get(appId) === save;
      if (revision !== current && !isRepeated) {
        throw new ShareCallError('STALE_STATE', 'another visitor has saved since');
      }
      storage.set(appId, APP_STATE_KEY, value);
      lastSaves.set(appId, save);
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

const revisionOf = (state: unknown) => hash('sha1', JSON.stringify(state ?? null));
