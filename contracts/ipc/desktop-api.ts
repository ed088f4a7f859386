// Everything that our pages can ask of the main process, under `desktopAPI`: one row for each
// member, with its kind and its channel. The channel's contract gives the member its type.
// A new family of channels adds its rows here; nothing else is needed to reach it from a page.
import type { Calls, Pushes, Sends } from './index.ts';

export const desktopApiTable = {
  platform: value('platform'),
  getSystemTheme: call('get-system-theme'),
  onThemeChanged: on('theme-changed'),
  zoomInit: call('kivostrell:zoom-init'),
  onZoomLevel: on('kivostrell:zoom-level'),
  getRuntimeInstance: call('runtime-instance:get'),
  setWindowTheme: send('kivostrell:set-window-theme'),
  quit: send('kivostrell:quit'),
  trackEvent: call('analytics:track'),
  getDeviceIdentity: call('analytics:device-identity'),

  logLifecycle: call('log:lifecycle'),
  logFeedback: call('log:feedback'),
  logRuntimeError: call('log:runtime-error'),
  logViolations: call('log:violations'),
  logFlushErrors: call('log:flush-errors'),
  logAppRev: call('log:app-rev'),
  logConsoleCapture: send('log:console-capture'),
  appHealthRead: call('app-health:read'),
  onAppHealthChanged: on('kivo:app-health-changed'),
  flagsGet: call('flags:get'),
  diagnosticUpload: call('diagnostic:upload'),

  appBranch: {
    getMode: call('app:get-mode'),
    switchMode: switchMode('app:switch-mode'),
    mergeBranch: call('app:merge-branch'),
    discardBranch: call('app:discard-branch'),
  },
  appHtmlRead: call('app-html:read'),
  appHtmlWrite: call('app-html:write'),
  appHtmlDelete: call('app-html:delete'),
  appManifestWrite: call('app-manifest:write'),
  appSessionRead: call('app-session:read'),
  appSessionWrite: call('app-session:write'),
  onCliAppInstalled: on('cli-app-installed'),

  openExternal: call('open-external'),
  openPath: call('open-path'),
  showItemInFolder: call('show-item-in-folder'),
  saveTempAndOpen: call('save-temp-and-open'),
  captureRegion: call('capture-region'),
  dialogPick: call('dialog:pick'),
  dialogReadFile: call('dialog:read-file'),
  dialogSave: call('dialog:save'),
  dialogWriteFile: call('dialog:write-file'),
  sqliteQuery: call('sqlite:query'),
  sqliteExec: call('sqlite:exec'),
  clipboardRead: call('clipboard:read'),
  clipboardWrite: call('clipboard:write'),
  depCacheRead: call('dep-cache:read'),
  depCacheWrite: call('dep-cache:write'),
  sharedLibRead: call('shared-lib:read'),
  customLibExists: call('custom-lib:exists'),
  customLibDownload: call('custom-lib:download'),
  safeEncryptStore: call('safe:encrypt-store'),
  safeDecryptLoad: call('safe:decrypt-load'),
  safeDelete: call('safe:delete'),
  privacyGetConsent: call('privacy:get-consent'),
  privacyAccept: call('privacy:accept'),

  kivoagentStart: call('kivoagent:start'),
  kivoagentGetEnvModelConfig: call('kivoagent:get-env-model-config'),
  kivoagentSetConfig: call('kivoagent:set-config'),
  kivoagentGetRuntimeMetadata: call('kivoagent:get-runtime-metadata'),
  kivoagentGetStatus: call('kivoagent:get-status'),
  kivoagentOnStatusChanged: on('kivoagent:status-changed'),
  kivoagentRun: call('kivoagent:run'),
  kivoagentRejoinRun: call('kivoagent:rejoin-run'),
  kivoagentAbort: call('kivoagent:abort'),
  kivoagentConfirmAction: call('kivoagent:confirm-action'),
  onKivoAgentEvent: on('kivoagent:event'),
  kivoagentSessionList: call('kivoagent:session-list'),
  kivoagentSessionHistory: call('kivoagent:session-history'),
  kivoagentSessionCreate: call('kivoagent:session-create'),
  kivoagentSessionSwitch: call('kivoagent:session-switch'),
  kivoagentSessionRename: call('kivoagent:session-rename'),
  kivoagentSessionArchive: call('kivoagent:session-archive'),
  kivoagentSessionDelete: call('kivoagent:session-delete'),
  kivoagentDispose: call('kivoagent:dispose'),
  fetchModels: call('kivoagent:fetch-models'),
  kivoagentReadAppFile: call('kivoagent:read-app-file'),
  kivoagentWriteWorkspaceFile: call('kivoagent:write-workspace-file'),
  kivoagentWorkspaceFileExists: call('kivoagent:workspace-file-exists'),
  kivoagentGetAppBundle: call('kivoagent:get-app-bundle'),
  kivoagentSetAppBundle: call('kivoagent:set-app-bundle'),
  kivoagentDeleteAppFiles: call('kivoagent:delete-app-files'),
  kivoagentUploadFile: call('kivoagent:upload-file'),
  kivoagentFindUploadedFile: call('kivoagent:find-uploaded-file'),
  kivoagentImageSniff: call('kivostrell:image-sniff'),
  kivoagentImageToBase64: call('kivostrell:image-to-base64'),
  catalog: {
    get: call('catalog:get'),
    refresh: call('catalog:refresh'),
    onUpdate: on('catalog:updated', 'log'),
  },
  protocolProbe: { check: call('protocol-probe:check') },
  protocolProxy: {
    normalizeUrl: call('protocol-proxy:normalize-url'),
    detectProtocol: call('protocol-proxy:detect-protocol'),
    fetchModels: call('protocol-proxy:fetch-models'),
  },
  commandApproval: {
    onRequest: on('command-approval:request', 'ignore'),
    respond: call('command-approval:respond'),
  },
};

/** Plain facts that a page gets without asking. */
export interface DesktopApiValues {
  platform: string;
}

/** A page may run outside the desktop or beside an older bridge, so every member may be missing. */
export type DesktopApi = ApiOf<typeof desktopApiTable>;

export type DesktopApiRow =
  | { kind: 'call' | 'send' | 'switch-mode'; channel: string }
  /** Without `onThrow`, an error of the page's listener escapes into the message dispatch. */
  | { kind: 'on'; channel: string; onThrow?: 'ignore' | 'log' }
  | { kind: 'value'; name: keyof DesktopApiValues };

export interface DesktopApiTable {
  readonly [member: string]: DesktopApiRow | DesktopApiTable;
}

function call<C extends keyof Calls>(channel: C) {
  return { kind: 'call', channel } as const;
}

/** Announces the switch to the page before and after the call. */
function switchMode<C extends keyof Calls>(channel: C) {
  return { kind: 'switch-mode', channel } as const;
}

function send<C extends keyof Sends>(channel: C) {
  return { kind: 'send', channel } as const;
}

function on<C extends keyof Pushes>(channel: C, onThrow?: 'ignore' | 'log') {
  return { kind: 'on', channel, onThrow } as const;
}

function value<N extends keyof DesktopApiValues>(name: N) {
  return { kind: 'value', name } as const;
}

type ApiOf<T> = { readonly [M in keyof T]?: MemberOf<T[M]> };
type MemberOf<R> = R extends { kind: 'call' | 'switch-mode'; channel: infer C extends keyof Calls }
  ? (...args: Parameters<Calls[C]>) => Promise<Awaited<ReturnType<Calls[C]>>>
  : R extends { kind: 'send'; channel: infer C extends keyof Sends }
    ? (...args: Parameters<Sends[C]>) => void
    : R extends { kind: 'on'; channel: infer C extends keyof Pushes }
      ? (listener: (payload: Pushes[C]) => void) => () => void
      : R extends { kind: 'value'; name: infer N extends keyof DesktopApiValues }
        ? DesktopApiValues[N]
        : ApiOf<R>;
