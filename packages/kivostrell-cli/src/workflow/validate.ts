// The static checks of an app folder.
import { hash } from 'node:crypto';
import type { GateFinding } from '../../../../contracts/authoring/workflow-events.ts';
import type { KivoManifestV2 } from '../../../../contracts/manifest/types.ts';
import { findManifestProblems } from '../../../../contracts/manifest/validate.ts';
import { validateMcpInstall } from '../../../../contracts/mcp-export/install-check.ts';
import { expandExportsToProvider, isFatal } from '../../../../contracts/mcp-export/provider.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { type PackageFileMap, textOfFile } from '../../../../contracts/package/files.ts';
import { findGaps } from '../../../../contracts/package/find-gaps.ts';
import { findCompanionProblems } from '../../../../contracts/package/find-problems.ts';
import { readAppFolder } from '../../../../contracts/package/read-app-folder.ts';
import { isRecord } from '../../../../contracts/records.ts';
import { type ComplianceError, validateKivoHtml } from '../../../../contracts/review/compliance.ts';
import { isOwnScript, withScripts } from '../../../../contracts/review/with-scripts.ts';
import {
  describeStaticBug,
  findStaticBugs,
} from '../../../../contracts/static-checks/find-bugs.ts';
import { findMissingFiles } from '../../../../contracts/static-checks/missing-files.ts';

const NOT_UTF8 = 'not UTF-8 text; save it in that encoding';

/** A message about the manifest starts with the field, which is how the coercion finds it. */
export function validateApp(dir: string): GateFinding[] {
  const app = readAppFolder(dir);
  const manifest = readManifest(app);
  if (Array.isArray(manifest)) return manifest.map((text) => finding('manifest', 'error', text));
  const review = reviewApp(app, manifest);
  return [
    ...findCompanionProblems(app).map(({ path, message }) =>
      finding('package', 'error', `${path}: ${message}`),
    ),
    ...findExportErrors(manifest).map((message) => finding('manifest', 'error', message)),
    ...findStaticBugs(app, manifest).map((bug) => finding('code', 'error', describeStaticBug(bug))),
    ...[
      ...findGaps(app, manifest).map(({ message }) => message),
      ...findMissingFiles(app, manifest),
      ...findMisencodedFiles(app),
    ].map((message) => finding('package', 'warning', message)),
    ...review.map(({ rule, severity, line, message, match, suggestion }) => {
      const place = line ? `R${rule} ${manifest.entry}:${line}` : `R${rule}`;
      const quoted = match ? ` (${match.slice(0, 60)})` : '';
      const text = `${place} ${message}${quoted}${suggestion ? `; use ${suggestion}` : ''}`;
      return { ...finding(`R${rule}`, severity, text), line };
    }),
  ];
}

/** The entry page by all rules; script files only for calls that would be refused. */
function reviewApp(app: PackageFileMap, manifest: KivoManifestV2): ComplianceError[] {
  const page = textOfFile(app, manifest.entry) ?? '';
  const scripts = [...app.files.keys()]
    .filter(isOwnScript)
    .map((path) => textOfFile(app, path) ?? '');
  const isAboutCapability = ({ rule }: ComplianceError) => rule === 5 || rule === 15;
  const ofPage = validateKivoHtml(page, manifest);
  const ofScripts = validateKivoHtml(withScripts(page, scripts), manifest)
    .filter(isAboutCapability)
    .filter((error) => !ofPage.some(({ message }) => message === error.message));
  return [...ofPage, ...ofScripts.map(({ line: _beyondPage, ...error }) => error)];
}

/** What the install would refuse after a dry run had passed. */
function findExportErrors(source: KivoManifestV2): string[] {
  const hasher = (text: string) => hash('sha256', text);
  const { manifest, issues } = expandExportsToProvider({ ...source }, { hasher });
  if (!isFatal(issues)) issues.push(...validateMcpInstall(manifest, { op_path: 'chat', hasher }));
  return issues.filter(({ severity }) => severity === 'fatal').map(({ message }) => message);
}

/** Editors may save in the encoding of the system's language, which a page shows as garbled text. */
const findMisencodedFiles = ({ files }: PackageFileMap): string[] =>
  [...files]
    .filter(([path, { kind }]) => kind === 'binary' && /\.(?:m?js|css|json|svg|html?)$/.test(path))
    .map(([path]) => `${path} is ${NOT_UTF8}`);

export const isBlocking = ({ severity }: GateFinding) => severity !== 'warning';

/** The manifest, or what is wrong with it. */
function readManifest(app: PackageFileMap): KivoManifestV2 | string[] {
  const text = textOfFile(app, 'manifest.json');
  if (text === undefined) {
    const isThere = app.files.has('manifest.json');
    return [`manifest.json is ${isThere ? NOT_UTF8 : 'missing'}`];
  }
  let source: unknown;
  try {
    source = JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch (error) {
    return [`manifest.json is not valid JSON: ${messageOf(error)}`];
  }
  if (!isRecord(source)) return findManifestProblems(source);
  // Packing adds the real list; the checks only need its paths.
  const entries = [...app.files.keys()].map((path) => ({ path, sha256: '0'.repeat(64), size: 0 }));
  const manifest = { ...source, entries } as KivoManifestV2;
  const problems = findManifestProblems(manifest);
  if (problems.length > 0) return problems;
  if (app.files.get(manifest.entry)?.kind === 'binary') return [`${manifest.entry} is ${NOT_UTF8}`];
  const icon = manifest.icon?.svg;
  const lacksIcon = icon !== undefined && textOfFile(app, icon) === undefined;
  return lacksIcon ? [`icon.svg must name an SVG file of the app, got "${icon}"`] : manifest;
}

const finding = (rule: string, severity: GateFinding['severity'], message: string) => ({
  rule,
  severity,
  message,
});
