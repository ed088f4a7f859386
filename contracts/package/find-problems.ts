import type { KivoManifestV2 } from '../manifest/types.ts';
import { findManifestProblems } from '../manifest/validate.ts';
import { validateV2PackageFiles } from './check-files.ts';
import { validateInstallBlobs } from './check-install.ts';
import { parseManifest } from './file-list.ts';
import { type PackageBlob, type PackageFileMap, type PackageIssue, textOfFile } from './files.ts';
import { findGaps } from './find-gaps.ts';
import { checkToolNames, parseHandlersJson } from './handlers.ts';
import { detectManifestKind } from './manifest-kind.ts';
import { parseServerConfigJson } from './server-config.ts';

/** Lists all problems of a package, not only the first one that would fail an install. */
export function findPackageProblems(
  app: PackageFileMap,
  sha256: (content: PackageBlob['content']) => string,
): PackageIssue[] {
  const found = detectManifestKind(app);
  if (found.kind === 'v1') return errorsOf(validateInstallBlobs(app));
  const problems = found.kind === 'v2' ? [] : explainManifest(app, found.errors);
  problems.push(...findCompanionProblems(app));
  if (found.kind !== 'v2') return problems;
  return [
    ...problems,
    ...errorsOf(validateV2PackageFiles(app, found.manifest)),
    ...findWrongHashes(app, found.manifest, sha256),
    ...findGaps(app, found.manifest),
  ];
}

/** The install check stops at the first manifest error; this reports one for every field. */
function explainManifest(app: PackageFileMap, errors: PackageIssue[]): PackageIssue[] {
  const manifest = parseManifest(app.files.get('manifest.json'));
  if (manifest?.schema_version !== 2) return errors;
  return findManifestProblems(manifest).map((message) => ({
    code: 'E_BAD_MANIFEST',
    path: 'manifest.json',
    message,
  }));
}

/** Checks the two files that a v2 package may ship beside its manifest. */
export function findCompanionProblems(app: PackageFileMap): PackageIssue[] {
  const problems: PackageIssue[] = [];
  const text = textOfFile(app, 'handlers.json');
  const handlers = text === undefined ? undefined : parseHandlersJson(text, problems);
  if (handlers) checkToolNames(handlers, problems);
  const serverConfig = textOfFile(app, 'server-config.json');
  if (serverConfig !== undefined) parseServerConfigJson(serverConfig, problems);
  return problems;
}

function findWrongHashes(
  { files }: PackageFileMap,
  { entries }: KivoManifestV2,
  sha256: (content: PackageBlob['content']) => string,
): PackageIssue[] {
  return entries.flatMap((entry, index): PackageIssue[] => {
    const blob = files.get(entry.path);
    const actual = blob && sha256(blob.content);
    if (!actual || actual === entry.sha256) return [];
    const message = `entries[${index}] sha256 mismatch: declared ${entry.sha256}, actual ${actual}`;
    const field = `manifest.entries[${index}].sha256`;
    return [{ code: 'E_BAD_MANIFEST', path: entry.path, field, message }];
  });
}

export function errorsOf(
  check: { ok: true } | { ok: false; errors: PackageIssue[] },
): PackageIssue[] {
  return check.ok ? [] : check.errors;
}
