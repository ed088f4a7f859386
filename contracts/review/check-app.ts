// The one list of what is wrong in an app's files: for both chats, `kivoapp` and developers. Node only.
import { hash } from 'node:crypto';
import type { GateFinding } from '../authoring/workflow-events.ts';
import type { KivoManifestV2 } from '../manifest/types.ts';
import { findManifestProblems } from '../manifest/validate.ts';
import { validateMcpInstall } from '../mcp-export/install-check.ts';
import { lintManifestExports } from '../mcp-export/lint-exports.ts';
import { expandExportsToProvider, isFatal, listExports } from '../mcp-export/provider.ts';
import { messageOf } from '../message-of.ts';
import { findCompanionProblems } from '../package/companion-files.ts';
import { type PackageFileMap, textOfFile } from '../package/files.ts';
import { findGaps } from '../package/find-gaps.ts';
import { parseHandlersJson } from '../package/handlers.ts';
import { readAppFolder } from '../package/read-app-folder.ts';
import { isRecord } from '../records.ts';
import { BLOCKED_CALL_NAMES } from '../static-checks/blocked-calls.ts';
import { describeStaticBug, findStaticBugs } from '../static-checks/find-bugs.ts';
import type { PageManifest } from '../static-checks/load-page.ts';
import { findMissingFiles } from '../static-checks/missing-files.ts';
import { findViolations } from '../static-checks/scan-violations.ts';
import { type ComplianceError, type ComplianceInput, validateKivoHtml } from './compliance.ts';
import { SIZE_RULE } from './review-rules.ts';
import { isOwnScript, withScripts } from './with-scripts.ts';

const NOT_UTF8 = 'not UTF-8 text; save it in that encoding';

/**
 * A message about the manifest starts with the field, which is how the coercion finds it. An app of the
 * older format has no `manifest.json`: pass what is known of its page instead.
 */
export function validateApp(dir: string, older?: PageManifest): GateFinding[] {
  const app = readAppFolder(dir);
  if (older) return reviewCode(app, older);
  const manifest = readManifest(app);
  if (Array.isArray(manifest)) return manifest.map((text) => finding('manifest', 'error', text));
  return [
    ...findCompanionProblems(app).map(({ path, message }) =>
      finding('package', 'error', `${path}: ${message}`),
    ),
    ...[...findExportErrors(app, manifest), ...findUnreachableTools(app, manifest)].map((message) =>
      finding('manifest', 'error', message),
    ),
    ...findGaps(app, manifest).map(({ message }) => finding('package', 'warning', message)),
    ...reviewCode(app, manifest),
  ];
}

function reviewCode(app: PackageFileMap, manifest: PageManifest & ComplianceInput): GateFinding[] {
  return [
    ...findStaticBugs(app, manifest).map((bug) => finding('code', 'error', describeStaticBug(bug))),
    ...[...findMissingFiles(app, manifest), ...findMisencodedFiles(app)].map((message) =>
      finding('package', 'warning', message),
    ),
    ...findViolations(app, manifest.entry)
      .filter(({ label }) => !isInRules(label))
      .map(({ label, place }) => finding('sandbox', 'error', `${label} at ${place}`)),
    ...reviewPages(app, manifest).map(({ rule, severity, line, message, match, suggestion }) => {
      const place = line ? `R${rule} ${manifest.entry}:${line}` : `R${rule}`;
      const quoted = match ? ` (${match.slice(0, 60)})` : '';
      const text = `${place} ${message}${quoted}${suggestion ? `; use ${suggestion}` : ''}`;
      return { ...finding(`R${rule}`, severity, text), line };
    }),
  ];
}

/** The entry page by all rules; script files only for code that must not be there. */
function reviewPages(
  app: PackageFileMap,
  manifest: PageManifest & ComplianceInput,
): ComplianceError[] {
  const page = textOfFile(app, manifest.entry) ?? '';
  const scripts = readScripts(app);
  const isAboutCode = ({ rule, severity }: ComplianceError) =>
    severity === 'critical' && rule !== SIZE_RULE;
  const ofPage = validateKivoHtml(page, manifest);
  const ofScripts = validateKivoHtml(withScripts(page, scripts), manifest)
    .filter(isAboutCode)
    .filter((error) => !ofPage.some(({ message }) => message === error.message));
  return [...ofPage, ...ofScripts.map(({ line: _beyondPage, ...error }) => error)];
}

const readScripts = (app: PackageFileMap) =>
  [...app.files.keys()].filter(isOwnScript).map((path) => textOfFile(app, path) ?? '');

/** What the install would refuse after a dry run had passed, and tools that it would not find. */
function findExportErrors(app: PackageFileMap, declared: KivoManifestV2): string[] {
  const hasher = (text: string) => hash('sha256', text);
  const { manifest, issues } = expandExportsToProvider({ ...declared }, { hasher });
  if (!isFatal(issues)) issues.push(...validateMcpInstall(manifest, { op_path: 'chat', hasher }));
  const source = withScripts(textOfFile(app, declared.entry) ?? '', readScripts(app));
  const bindings = declared.exports ? lintManifestExports(declared, { source }).issues : [];
  return [
    ...issues.filter(({ severity }) => severity === 'fatal'),
    ...bindings.filter(({ rule }) => rule === 'L_BOUND_NOT_DECLARED'),
  ].map(({ message }) => message);
}

/** The model is offered the tools of `handlers.json`, if there is one. */
function findUnreachableTools(app: PackageFileMap, manifest: KivoManifestV2): string[] {
  const text = textOfFile(app, 'handlers.json');
  const handlers = text && parseHandlersJson(text, []);
  if (!handlers) return [];
  const names = handlers.tools.map(({ tool_name }) => tool_name);
  return listExports(manifest)
    .map(({ name }) => String(name))
    .filter((name) => !names.includes(name))
    .map((name) => `manifest.json exports "${name}", which handlers.json lacks among its tools`);
}

/** The review rules find these too, and say what to use instead. */
const isInRules = (label: string) =>
  BLOCKED_CALL_NAMES.some((name) => name === label) || /^<(?:script|link) /.test(label);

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
