// Installing a managed Python or Node.js runtime for the agent's code execution.

export type RuntimeLanguage = 'python' | 'node';

export interface RuntimeInstallProgress {
  status:
    | 'idle'
    | 'resolving'
    | 'downloading'
    | 'verifying'
    | 'extracting'
    | 'installing-packages'
    | 'refreshing'
    | 'success'
    | 'failed'
    | 'cancelled';
  /** Of the current stage. */
  percent?: number;
  bytesReceived?: number;
  bytesTotal?: number;
  message?: string;
  errorCode?: string;
  errorDetail?: string;
  packageIndex?: number;
  packageTotal?: number;
  currentPackage?: string;
  /** The runtime works, but some office support packages are missing. */
  partialOfficeInstall?: boolean;
}

export type RuntimeInstallReply =
  | { ok: true; resolvedBin: string; officePackagesPartial?: true }
  | { ok: false; errorCode: string; errorDetail: string };

/** The members of `desktopAPI` that the chat's install card uses. */
export interface RuntimeInstallApi {
  kivoagentRuntimeInstall(
    language: RuntimeLanguage,
  ): Promise<{ ok: boolean; errorCode?: string; errorDetail?: string }>;
  kivoagentRuntimeOnProgress(
    listener: (event: { language: RuntimeLanguage; progress: RuntimeInstallProgress }) => void,
  ): () => void;
}
