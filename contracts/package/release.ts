// Node only. The release that a copy of an app began as: a record in the copy itself.
import { isOneOf, isText } from '../records.ts';
import { readJsonRecord } from './app-dir-reader.ts';

export const RELEASE_FILE = '.release.json';

const sources = ['import', 'marketplace', 'update', 'preset', 'publish'] as const;

export interface Release {
  source: (typeof sources)[number];
  /** The release's number, which the package's manifest need not agree with. */
  version: string;
  /** Of a marketplace release. */
  releaseId?: string | undefined;
}

export interface ReleaseRecord extends Release {
  /** What `hashAuthoredFiles` gave for the release's files. */
  contentHash: string | undefined;
}

/** Undefined for an app that began on this device, and for one from before these records. */
export function readRelease(copyDir: string): ReleaseRecord | undefined {
  const { source, version, releaseId, contentHash } = readJsonRecord(copyDir, RELEASE_FILE) ?? {};
  if (!isOneOf(sources, source) || !isText(version)) return undefined;
  return {
    source,
    version,
    releaseId: isText(releaseId) ? releaseId : undefined,
    contentHash: isText(contentHash) ? contentHash : undefined,
  };
}
