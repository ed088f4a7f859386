// Offers the shell what the app data provider offers the agent.
import { messageOf } from '../../contracts/message-of.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { createAppDataProvider } from './app-data-provider.ts';

export function registerAppDataIPC(): void {
  const provider = createAppDataProvider();
  const failing =
    <T>(empty: T, fallback: string) =>
    (error: unknown) => ({ ...empty, error: messageOf(error) || fallback });

  handleOrReject('kivoagent:app-db-query', ({ appId, sql, params }) =>
    provider
      .queryAppDb(appId, sql, params)
      .catch(failing({ rows: [], rowCount: 0, truncated: false }, 'query failed')),
  );
  handleOrReject('kivoagent:app-storage-list', ({ appId, keyPrefix }) =>
    provider
      .listAppStorage(appId, keyPrefix)
      .catch(failing({ entries: [], count: 0 }, 'storage list failed')),
  );
  handleOrReject('kivoagent:app-state-read', ({ appId, expression }) =>
    provider.readAppState(appId, expression),
  );
  handleOrReject('kivoagent:app-list', () =>
    provider.listApps().catch(failing({ apps: [] }, 'list failed')),
  );
  handleOrReject('kivoagent:resolve-app-dir', ({ appId }) => provider.resolveAppDir(appId));
}
