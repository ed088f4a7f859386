import type {
  DowngradeDecision,
  ExternalRootResolved,
  InstallDecision,
  InstallError,
  InstalledVersion,
  StagedPackage,
} from '../../contracts/install/records.ts';
import type { ShadowRegistryEntry } from '../../contracts/ipc/apps-index.ts';
import type { KivoManifestV2 } from '../../contracts/manifest/types.ts';
import type { RuntimeJob } from '../runtime/runtime-job-scheduler.ts';
import type { Placement } from './new-copies.ts';
import type { InstalledApp } from './same-id.ts';

type MaybePromise<T> = T | Promise<T>;

/** What a caller adds to the install transaction, in the order in which it is called. */
export interface InstallHooks {
  listInstalled?(): MaybePromise<InstalledVersion[]>;

  // The questions. The package is validated, nothing is placed, and no lock is held, so they may wait
  // for the user. False cancels the install.
  confirmPackage?(review: PackageReview): MaybePromise<boolean>;
  /** A native dialog by default. */
  confirmDowngrade?(decision: DowngradeDecision): MaybePromise<boolean>;
  /** Whether the package is a version of the installed app of the same id. A native dialog by default. */
  confirmSameApp?(pkg: StagedPackage, installed: InstalledApp): MaybePromise<SameAppAnswer>;
  /** Whether the user's own work may be replaced. A native dialog by default. */
  confirmReplacement?(
    pkg: StagedPackage,
    loses: NonNullable<Placement['loses']>,
  ): MaybePromise<boolean>;
  /** A native dialog by default. */
  confirmExternalRoots?(name: string, roots: ExternalRootResolved[]): MaybePromise<boolean>;

  // From here on the container lock is held.
  /** May still change the staged files; both copies are made from them. A throw fails the install. */
  beforePlacement?(pkg: StagedPackage, previousDir?: string): MaybePromise<InstallSnapshot>;
  /** A throw rolls the install back. */
  onInstalled?(pkg: PlacedPackage, snapshot?: InstallSnapshot): unknown;
  /** The install can no longer be rolled back. */
  onCommitted?(pkg: PlacedPackage, snapshot?: InstallSnapshot): unknown;
  /** Called once after every failure, when the files are back in place. */
  onRolledBack?(appId: string | undefined, error: InstallError, context: RollbackContext): unknown;
}

export type SameAppAnswer = 'same' | 'other' | 'cancel';

interface PackageReview {
  pkg: StagedPackage;
  /** Absent for a v1 package. */
  manifest: KivoManifestV2 | undefined;
  decision: InstallDecision;
}

export interface PlacedPackage extends StagedPackage {
  /** The branch copy, also for a main install. */
  installDir: string;
  /** The copy that received the package. */
  packageDir: string;
}

/** What was registered before the install. Journaled, so that the next start can undo it too. */
export interface InstallSnapshot {
  entry: ShadowRegistryEntry | undefined;
  jobs: RuntimeJob[];
  stateSchemaVersion: number | undefined;
  /** Of the copy that the package replaces. Absent in the journals of older versions. */
  contentHash?: string | undefined;
}

export interface RollbackContext {
  restoredExistingInstall: boolean;
  /** Absent if the install failed before anything could be registered. */
  snapshot?: InstallSnapshot | undefined;
}
