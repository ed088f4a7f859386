import type { KivoManifestV2 } from '../manifest/types.ts';
import { validateManifestV2 } from '../manifest/validate.ts';
import { messageOf } from '../message-of.ts';
import type { PackageFileMap, PackageIssue } from './files.ts';
import { JsonFileReport } from './json-file.ts';

type ManifestKind =
  | { kind: 'v2'; manifest: KivoManifestV2 }
  | { kind: 'v1' }
  | { kind: 'unknown'; errors: PackageIssue[] };

/** Detects the package format; a v2 manifest is also validated. */
export function detectManifestKind({ files }: PackageFileMap): ManifestKind {
  const errors: PackageIssue[] = [];
  const report = new JsonFileReport('manifest.json', 'E_BAD_MANIFEST', errors);
  const unknown = (message: string, field?: string): ManifestKind => {
    report.add(message, field);
    return { kind: 'unknown', errors };
  };

  const blob = files.get('manifest.json');
  if (!blob) {
    report.add('manifest.json missing', undefined, 'E_MISSING_FILE');
    return { kind: 'unknown', errors };
  }
  if (blob.kind !== 'text') return unknown('manifest.json must be text blob');
  const manifest = report.readObject(blob.content);
  if (!manifest) return { kind: 'unknown', errors };
  if (manifest.schema_version === 2) {
    try {
      validateManifestV2(manifest);
      return { kind: 'v2', manifest };
    } catch (error) {
      return unknown(messageOf(error));
    }
  }
  if (manifest.format_version === 1) return { kind: 'v1' };
  return unknown(
    'manifest.json must declare schema_version=2 (v2 ZIP) or format_version=1 (v1 install)',
    Object.hasOwn(manifest, 'schema_version') ? 'schema_version' : 'format_version',
  );
}
