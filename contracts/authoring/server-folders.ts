// Node only. Where the authoring server keeps what it knows about apps. The desktop removes an
// app's share of it when the app is deleted, whether or not a server is running.
import { homedir } from 'node:os';
import { join } from 'node:path';

export function getServerFolders(userData: string, env: NodeJS.ProcessEnv) {
  return {
    stagingRoot: env.KIVOSTRELL_STAGING_ROOT || join(userData, 'staging'),
    /** One workspace per app or draft. */
    draftsRoot: join(userData, 'sdk-iframe', 'apps'),
    runStoreRoot: join(userData, 'authoring'),
    ledgerRoot: env.KIVOSTRELL_LEDGER_ROOT || join(homedir(), '.kivostrell/sdk-iframe/ledgers'),
    planRoot:
      env.KIVOSTRELL_AUTHORING_PLAN_ROOT ||
      join(homedir(), '.kivostrell/sdk-iframe/authoring-plans'),
  };
}
