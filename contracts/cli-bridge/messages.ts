// Requests and responses of the CLI bridge about installs, leases and logs.
import type { AppMode } from '../ipc/branch.ts';
import type { RuntimeInstancePayload } from '../ipc/shell-window.ts';

/** The body of every response outside 2xx, except those of the debug runner. */
export interface BridgeFailure {
  ok: false;
  /** Starts with a code: "E_LOCKED: app is leased; …". */
  error: string;
  code?: string;
  /** With `E_REV_MISMATCH`: the current revision. */
  rev?: number;
  /** With `E_LOCKED`. */
  lease?: LeaseFacts;
  [detail: string]: unknown;
}

export interface HealthResponse extends RuntimeInstancePayload {
  ok: true;
  pid: number;
  apiVersion: string;
  desktopVersion: string;
}

export interface AppInfoRequest {
  /** Where the caller delivers to; the branch copy by default. */
  installMode?: AppMode;
}

export interface ReplacedVersion {
  dir: string;
  replacedAtMs: number;
}

export interface AppInfo {
  ok: true;
  appId: string;
  installed: boolean;
  hasMain: boolean;
  /** Counts the installs and updates through the bridge; `If-Match` is compared with it. */
  rev: number;
  /** The copy that a delivery replaces, from which an edit has to start. Never write to it. */
  editDir: string | null;
  /** Changes with the files of `editDir`, whoever edits them. */
  contentHash: string | null;
  /** Copies of the app that installs have replaced, the oldest first. Never write to them. */
  replaced: ReplacedVersion[];
}

export interface PackageFile {
  /** The absolute path of a `.kivo` file. */
  artifactPath: string;
  /** "sha256:<hex>" */
  checksum: string;
}

export interface PackageDescriptor extends PackageFile {
  /** An install defaults to the id in the package. An update takes the id of its path. */
  appId?: string;
  name?: string;
  /** An install defaults to "branch". An update defaults to "main", which replaces the branch too. */
  installMode?: AppMode;
  /** Names the caller in diagnostics. */
  sessionId?: string;
}

export type InstallRequest = {
  /** False keeps the shell from bringing the app to the front. */
  focus?: boolean;
  runId?: string;
  /** The app's author has read texts by others, so the user is asked before the app goes online. */
  hasReadOthers?: boolean;
} & (
  | { kivoPackage: PackageDescriptor }
  /** The single-page form of older tools; for installs only. */
  | { appId: string; html: string; manifest: Record<string, unknown> }
);

export interface InstallResponse {
  ok: true;
  /** The installed id, which may be a normalised form of the requested one. */
  appId: string;
  rev: number;
  installMode: AppMode;
}

export interface UpdateResponse extends InstallResponse {
  activeMode?: 'main';
  branchReforked: boolean;
}

/** What anybody may know of a lease: everything but its id. */
export interface LeaseFacts {
  appId: string;
  acquiredAt: number;
  expiresAt: number;
  owner?: string;
}

/** The logs of an app, which are `.jsonl` files in its container. */
export const LOG_TYPES = [
  'runtime-errors',
  'violations',
  'lifecycle',
  'feedback',
  'rev-log',
] as const;

export type LogType = (typeof LOG_TYPES)[number];
export type LogEntry = Record<string, unknown>;

export interface LogsRequest {
  /** "all" by default. */
  type?: LogType | 'all';
  /** 50 by default, at most 500. */
  tail?: number;
  /** An ISO time. */
  since?: string;
}

export interface LogsResponse {
  ok: true;
  appId: string;
  type: LogType | 'all';
  count: number;
  /** Only with "all", where each entry's `source` is its log type. */
  sources?: { type: LogType; count: number }[];
  truncated?: boolean;
  /** The oldest first. */
  entries: LogEntry[];
}

export interface LogStreamEvent {
  event: 'hello' | 'ping' | 'runtime-error' | 'health-changed' | 'console-capture' | 'close';
  data: Record<string, unknown>;
}

/** The debug runner's own record. On a failure its `error` is an object. */
export interface DebugRecord {
  ok: boolean;
  error?: unknown;
}
