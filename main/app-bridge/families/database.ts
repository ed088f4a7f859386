import { databaseActions } from '../../../contracts/app-bridge/actions/data.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { skipSqlBlanks, sqlWordAt } from '../../../contracts/sql-text.ts';
import { getAppDatabases } from '../../host-services/app-databases.ts';
import { StatementTimeoutError } from '../../host-services/database-process.ts';
import { type BridgeCall, defineFamily } from '../family.ts';
import { commitIfAbandoned, endTransaction, noteStatement } from './abandoned-transactions.ts';

const endWatches = new Map<string, () => void>();

export const databaseFamily = defineFamily(databaseActions, {
  'db.query': ({ sql, params }, { appId }) =>
    getAppDatabases().query(appId, sql, params).catch(throwAsBridgeError),
  'db.exec': async ({ sql, params }, call) => {
    noteStatement(call.appId);
    const result = await getAppDatabases().exec(call.appId, sql, params).catch(throwAsBridgeError);
    if (['BEGIN', 'SAVEPOINT'].includes(sqlWordAt(sql, skipSqlBlanks(sql)))) {
      endWhenGone(call);
      void commitIfAbandoned(call);
    }
    return { ok: true, ...result };
  },
});

/** A transaction left open by a reloaded page would swallow all later writes and never commit. */
function endWhenGone({ appId, frame }: BridgeCall): void {
  // This fails in the usual case that the transaction has ended.
  const end = () => void endTransaction(appId).catch(() => {});
  endWatches.get(appId)?.();
  if (frame.isAlive()) endWatches.set(appId, frame.onGone(end));
  else end();
}

function throwAsBridgeError(error: unknown): never {
  const code = error instanceof StatementTimeoutError ? 'TIMEOUT' : 'DB_ERROR';
  throw new BridgeError(code, messageOf(error));
}
