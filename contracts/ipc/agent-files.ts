import type { Failure } from './index.ts';
import { call } from './rows.ts';

/** Single files that the agent engine works with, read and written for the shell. */
export interface AgentFileCalls {
  /** Only names directly in the app's editable copy; null for any other and for a missing file. */
  'kivoagent:read-app-file': (appId: string, fileName: string) => string | null;
  /** In the engine's own folder; `/` names subfolders. */
  'kivoagent:write-workspace-file': (fileName: string, content: string) => { ok: true } | Failure;
  'kivoagent:workspace-file-exists': (fileName: string) => boolean;
  /** The bundle of guides that the agent builds the app with; null when none was chosen. */
  'kivoagent:get-app-bundle': (appId: string) => string | null;
  'kivoagent:set-app-bundle': (appId: string, bundle: string) => { ok: true } | Failure;
  /** After the app itself has been deleted. */
  'kivoagent:delete-app-files': (appId: string) => { ok: true } | { ok: false; error?: string };
}

declare module './index.ts' {
  interface Calls extends AgentFileCalls {}
}

export const agentFilesApi = {
  kivoagentReadAppFile: call('kivoagent:read-app-file'),
  kivoagentWriteWorkspaceFile: call('kivoagent:write-workspace-file'),
  kivoagentWorkspaceFileExists: call('kivoagent:workspace-file-exists'),
  kivoagentGetAppBundle: call('kivoagent:get-app-bundle'),
  kivoagentSetAppBundle: call('kivoagent:set-app-bundle'),
  kivoagentDeleteAppFiles: call('kivoagent:delete-app-files'),
};
