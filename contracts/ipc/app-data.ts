// Read access to the installed apps' data, as the agent has it. Failures are values with `error`.
import { call } from './rows.ts';

export interface AppDataCalls {
  'kivoagent:app-db-query': (request: { appId: string; sql: string; params?: unknown[] }) => {
    rows: Record<string, unknown>[];
    rowCount: number;
    truncated: boolean;
    error?: string;
  };
  'kivoagent:app-storage-list': (request: { appId: string; keyPrefix?: string }) => {
    entries: { key: string; value: string; truncated?: boolean }[];
    count: number;
    truncated?: boolean;
    error?: string;
  };
  'kivoagent:app-state-read': (request: { appId: string; expression: string }) => {
    value: string;
    success: boolean;
    error?: string;
  };
  'kivoagent:app-list': () => {
    apps: {
      appId: string;
      name: string;
      description?: string;
      version?: string;
      installed: boolean;
    }[];
    error?: string;
  };
  'kivoagent:resolve-app-dir': (request: { appId: string }) => string | undefined;
}

declare module './index.ts' {
  interface Calls extends AppDataCalls {}
}

export const appDataApi = {
  appData: {
    query: call('kivoagent:app-db-query'),
    listStorage: call('kivoagent:app-storage-list'),
    readState: call('kivoagent:app-state-read'),
    listApps: call('kivoagent:app-list'),
    resolveAppDir: call('kivoagent:resolve-app-dir'),
  },
};
