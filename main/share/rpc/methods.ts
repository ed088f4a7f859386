// What a visitor's call does once it is admitted.
import { hash } from 'node:crypto';
import type { ShareMethod } from '../../../contracts/share/rpc.ts';
import { ShareCallError } from '../call-error.ts';
import type { VisitorStorage } from '../databases.ts';

const done = { ok: true };

/** The last save of each app's common state. A visitor who missed the answer sends it again. */
const lastSaves = new Map<string, string>();

/**
 * The state snapshot is common to all visitors; every other key belongs to one session. A buffer is
 * a result that is JSON already.
 */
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
      const { json, revision } = storage.getState(appId);
      if (args.withRevision !== true) return json;
      return Buffer.concat([
        Buffer.from(`{"revision":${JSON.stringify(revision)},"value":`),
        json,
        Buffer.from('}'),
      ]);
    }
    case 'mutateState': {
      const { value = null, revision } = args;
      if (typeof revision !== 'string') {
        storage.setState(appId, value);
        return done;
      }
      const current = storage.getState(appId).revision;
      const nameOf = (next: string) => `${sessionId} ${revision} ${next}`;
      if (revision !== current) {
        const mayBeRepeated = lastSaves.get(appId) === nameOf(current);
        if (mayBeRepeated && hash('sha1', JSON.stringify(value)) === current) {
          return { ...done, revision: current };
        }
        throw new ShareCallError('STALE_STATE', 'another visitor has saved since');
      }
      const next = storage.setState(appId, value);
      lastSaves.set(appId, nameOf(next));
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
