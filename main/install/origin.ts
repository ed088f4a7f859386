// Where a package comes from decides what the user is asked, which copy of the app the package becomes
// and what is recorded about it.
import type { ArtifactReadyInput } from '../../contracts/install/records.ts';
import type { Release } from '../../contracts/package/release.ts';
import type { PlacementRequest } from './new-copies.ts';

/** `own`: made by the user's agents or programs, so it continues the app that it replaces. */
export type PackageOrigin = 'own' | Exclude<Release['source'], 'publish'>;

export interface PlacementWishes
  extends Pick<ArtifactReadyInput, 'installMode' | 'reforkBranchFromMain'> {
  /** The number and id of the release, if they aren't in the package's manifest. */
  release?: { version: string; releaseId?: string | undefined } | undefined;
}

/** An unedited app runs from its main copy, so a new release must go there to be seen. */
const usualModes: Record<PackageOrigin, PlacementRequest['mode']> = {
  own: 'branch',
  import: 'branch',
  preset: 'main',
  marketplace: 'main',
  update: 'stable-if-any',
};

export function choosePlacement(
  origin: PackageOrigin,
  { installMode, reforkBranchFromMain, release }: PlacementWishes = {},
): PlacementRequest {
  return {
    mode: installMode ?? usualModes[origin],
    refork: reforkBranchFromMain ?? false,
    release: origin === 'own' ? undefined : { source: origin, ...release },
  };
}
