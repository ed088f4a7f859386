import type { KivoManifestV2 } from '../manifest/types.ts';
import {
  blobBytes,
  type PackageBlob,
  type PackageCheck,
  type PackageIssue,
  toPackageCheck,
} from './files.ts';

/** A package may hold these without listing them. */
export const unlistedFiles = ['manifest.json', 'dna.db', 'dna.json', 'manifest.v2.json'];

/** A file of which only the size is known, which is enough unless it is the page or the icon. */
export interface UnreadBlob {
  kind: 'unread';
  size: number;
}

/** Checks that a v2 package contains exactly the files that its validated manifest lists. */
export function validateV2PackageFiles(
  { files }: { files: ReadonlyMap<string, PackageBlob | UnreadBlob> },
  manifest: KivoManifestV2,
): PackageCheck {
  const issues: PackageIssue[] = [];
  const requireText = (path: string, field: string, what: string) => {
    const blob = files.get(path);
    if (!blob) {
      issues.push({ code: 'E_MISSING_FILE', path, field, message: `${what} not found: ${path}` });
    } else if (blob.kind !== 'text') {
      const message = `${what} must be text blob: ${path}`;
      issues.push({ code: 'E_BAD_MANIFEST', path, field, message });
    }
  };

  requireText(manifest.entry, 'manifest.entry', 'entry HTML');
  for (const [index, { path, size }] of manifest.entries.entries()) {
    const blob = files.get(path);
    const field = `manifest.entries[${index}]`;
    if (!blob) {
      const message = `entries[${index}] file not found in package: ${path}`;
      issues.push({ code: 'E_MISSING_FILE', path, field: `${field}.path`, message });
      continue;
    }
    const actual = blob.kind === 'unread' ? blob.size : blobBytes(blob);
    if (actual !== size) {
      const message = `entries[${index}] size mismatch: declared ${size}, actual ${actual}`;
      issues.push({ code: 'E_BAD_MANIFEST', path, field: `${field}.size`, message });
    }
  }
  const declared = new Set([...unlistedFiles, ...manifest.entries.map((entry) => entry.path)]);
  for (const path of files.keys()) {
    if (declared.has(path)) continue;
    const message = `package file not declared in manifest.entries[]: ${path}`;
    issues.push({ code: 'E_BAD_MANIFEST', path, field: 'manifest.entries', message });
  }
  if (manifest.icon?.svg) requireText(manifest.icon.svg, 'manifest.icon.svg', 'icon SVG');
  return toPackageCheck(issues);
}
