import { isReverseDnsAppId } from './app-id.ts';
import type { PackageIssue } from './files.ts';
import { JsonFileReport } from './json-file.ts';

/** `manifest.json` of the v1 package format. */
interface InstallManifestV1 {
  format_version: 1;
  app_id: string;
  version: string;
  /** Names the app's family: copies of one app share it. */
  lineage: string;
  name: string;
  description: string;
  runtime: string;
  runtime_version: string;
  registry_rev: number;
  entry_html?: string;
  [member: string]: unknown;
}

const textMembers = [
  'app_id',
  'version',
  'lineage',
  'name',
  'description',
  'runtime',
  'runtime_version',
];

export function parseInstallManifestV1(
  text: string,
  issues: PackageIssue[],
): InstallManifestV1 | undefined {
  const report = new JsonFileReport('manifest.json', 'E_BAD_MANIFEST', issues);
  const manifest = report.readObject(text);
  if (!manifest) return undefined;
  report.require(manifest.format_version === 1, 'format_version', 'must be 1');
  for (const member of textMembers) {
    report.require(typeof manifest[member] === 'string', member, 'must be string');
  }
  const { registry_rev, entry_html, app_id } = manifest;
  const isRevision = Number.isInteger(registry_rev) && Number(registry_rev) >= 1;
  report.require(isRevision, 'registry_rev', 'must be integer ≥ 1');
  const isPage = entry_html === undefined || typeof entry_html === 'string';
  report.require(isPage, 'entry_html', 'must be string when present');
  if (app_id === '') {
    report.add('app_id must be a non-empty string', 'app_id', 'E_BAD_APP_ID');
  } else if (typeof app_id === 'string' && !isReverseDnsAppId(app_id)) {
    report.add(
      `app_id must match reverse-DNS: all lowercase, each segment starts with [a-z], chars in [a-z0-9-] length 3-64, 2-4 segments. Got: ${JSON.stringify(app_id)}`,
      'app_id',
      'E_BAD_APP_ID',
    );
  }
  return report.isClean ? (manifest as InstallManifestV1) : undefined;
}
