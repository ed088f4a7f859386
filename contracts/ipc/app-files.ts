import type { AppMode } from './branch.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

type Ok = { ok: true } | Failure;

export interface AppFileCalls {
  /** All but the page is JSON text. `dna` holds the lineage and the prompt. */
  'app-html:write': (
    appId: string,
    html: string,
    manifest?: string,
    setup?: string,
    dna?: string,
  ) => Ok;
  'app-manifest:write': (appId: string, manifest: string) => Ok;
  /** Null for an app without a page. */
  'app-html:read': (appId: string) => string | null;
  /** The app's authoring session, as JSON text. */
  'app-session:read': (appId: string) => string | null;
  'app-session:write': (appId: string, session: string) => Ok;
  /** Deletes the whole app. */
  'app-html:delete': (appId: string) => Ok;
}

export interface AppInstalledNotice {
  appId: string;
  op: 'create' | 'update' | 'install' | 'import';
  /** `focus` brings the app to the front. */
  action: 'focus' | 'none';
  /** The authoring run that produced the app. */
  runId?: string;
  installMode?: AppMode;
  /** The copy that is now shown. */
  activeMode?: AppMode;
}

export interface AppFilePushes {
  'cli-app-installed': AppInstalledNotice;
}

declare module './index.ts' {
  interface Calls extends AppFileCalls {}
  interface Pushes extends AppFilePushes {}
}

export const appFilesApi = {
  appHtmlRead: call('app-html:read'),
  appHtmlWrite: call('app-html:write'),
  appHtmlDelete: call('app-html:delete'),
  appManifestWrite: call('app-manifest:write'),
  appSessionRead: call('app-session:read'),
  appSessionWrite: call('app-session:write'),
  onCliAppInstalled: on('cli-app-installed'),
};
