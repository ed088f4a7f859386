import type { SandboxPolicy } from './sandbox-policy.ts';

export type TerminalState = 'destroyed' | 'destroy_failed';
type LifecycleState = 'active' | 'closing' | TerminalState;

export type DestroyReason =
  | 'probe_failed'
  | 'user_cancelled'
  | 'timeout'
  | 'promoted'
  | 'aborted'
  | 'crash_recovery'
  | 'gc_ttl_expired';

interface ManifestRef {
  sourceKind: 'local-file' | 'inline';
  absolutePath: string;
  contentHash: string;
}

/** One temporary host, which runs an app's files before they are installed. */
export interface EphemeralRunContext {
  /** Names the staging workspace and the partition. */
  readonly sessionId: string;
  readonly runId: string;
  /** The temporary app id under which the pages load. */
  readonly viewId: string;
  /** The app that the files are meant to become. */
  readonly logicalAppId: string;
  readonly workspaceRoot: string;
  /** Gets the teardown journals. */
  readonly observabilityRoot: string;
  readonly partitionId: string;
  readonly sandboxPolicy: SandboxPolicy;
  readonly manifestRef: ManifestRef;
  lifecycleState: LifecycleState;
  closeReason?: DestroyReason;
}
