// Checks that all files of a v1 package are present and well formed.
import {
  type PackageCheck,
  type PackageFileMap,
  type PackageIssue,
  type PackageIssueCode,
  toPackageCheck,
} from './files.ts';
import { checkToolNames, parseHandlersJson } from './handlers.ts';
import { parseInstallManifestV1 } from './install-manifest.ts';
import { parseServerConfigJson } from './server-config.ts';

export const KIVO_REQUIRED_FILES = [
  'manifest.json',
  'handlers.json',
  'server-config.json',
  'dna.db',
  'index.html',
] as const;

export function validateInstallBlobs({ files }: PackageFileMap): PackageCheck {
  const issues: PackageIssue[] = [];
  for (const path of KIVO_REQUIRED_FILES) {
    if (!files.has(path)) issues.push({ code: 'E_MISSING_FILE', path, message: `${path} missing` });
  }
  const textOf = (path: string, code: PackageIssueCode): string | undefined => {
    const blob = files.get(path);
    if (blob?.kind === 'binary') issues.push({ code, path, message: `${path} must be text blob` });
    return blob?.kind === 'text' ? blob.content : undefined;
  };

  const manifestText = textOf('manifest.json', 'E_BAD_MANIFEST');
  const manifest =
    manifestText === undefined ? undefined : parseInstallManifestV1(manifestText, issues);
  const handlersText = textOf('handlers.json', 'E_BAD_HANDLER');
  const handlers = handlersText === undefined ? undefined : parseHandlersJson(handlersText, issues);
  const serverText = textOf('server-config.json', 'E_BAD_MANIFEST');
  if (serverText !== undefined) parseServerConfigJson(serverText, issues);
  checkIdentityDatabase({ files }, issues);
  textOf('index.html', 'E_BAD_MANIFEST');

  if (manifest && handlers) checkToolNames(handlers, issues);
  if (manifest) checkEntryPage({ files }, manifest.entry_html ?? 'index.html', issues);
  return toPackageCheck(issues);
}

function checkIdentityDatabase({ files }: PackageFileMap, issues: PackageIssue[]): void {
  const blob = files.get('dna.db');
  if (!blob || (blob.kind === 'binary' && blob.content.length > 0)) return;
  const message = blob.kind === 'text' ? 'dna.db must be binary blob' : 'dna.db is empty';
  issues.push({ code: 'E_BAD_DNA_SCHEMA', path: 'dna.db', message });
}

function checkEntryPage({ files }: PackageFileMap, page: string, issues: PackageIssue[]): void {
  const blob = files.get(page);
  const field = 'manifest.entry_html';
  if (!blob) {
    const message = `entry_html target not found: ${page}`;
    issues.push({ code: 'E_MISSING_FILE', path: page, field, message });
  } else if (blob.kind !== 'text') {
    const message = `entry_html target must be text: ${page}`;
    issues.push({ code: 'E_BAD_MANIFEST', path: page, field, message });
  }
}
