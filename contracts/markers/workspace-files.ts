// The agent's working copy of an app in the first workspace format: one package, split over files.
import { isRecord } from '../records.ts';
import type { KivoAppPackage } from './app-package.ts';
import { parseJson } from './grammar.ts';

export const V1_WORKSPACE_FILES = {
  PACKAGE: 'kivo.json',
  HTML: 'index.html',
  SETUP: 'setup.json',
  DNA: 'dna.json',
  SESSION: 'session.json',
  DEVLOG: 'devlog.json',
  STATUS: '.status',
  OPERATION: '.op',
} as const;

interface PackageFiles {
  /** The package without the fields that are stored in files of their own. */
  packageJson: string;
  html: string;
  status: string;
  dnaJson?: string;
  setupJson?: string;
  sessionJson?: string;
  devlogJson?: string;
}

interface Devlog {
  appId: string;
  createdAt: string;
  lastUpdated: string;
  entries: { timestamp: string; role: string; summary: string }[];
}

export function packageToFiles(app: KivoAppPackage, status = 'draft'): PackageFiles {
  const { html, prompt, setup, session, devlog, ...rest } = app;
  const files: PackageFiles = { packageJson: toJson(rest), html: html ?? '', status };
  if (prompt != null) files.dnaJson = toJson(prompt);
  if (setup != null) files.setupJson = toJson(setup);
  if (session != null) files.sessionJson = toJson(session);
  if (devlog != null) files.devlogJson = toJson(devlog);
  return files;
}

/** Throws if `packageJson` or `devlogJson` is invalid JSON; the other fields are then omitted. */
export function packageFromFiles(
  packageJson: string,
  html: string,
  more: Omit<PackageFiles, 'packageJson' | 'html' | 'status'> = {},
): KivoAppPackage {
  const app: KivoAppPackage = { ...JSON.parse(packageJson), html };
  const prompt = more.dnaJson && parseJson(more.dnaJson);
  if (prompt) app.prompt = prompt;
  const setup = more.setupJson && parseJson(more.setupJson);
  if (setup) app.setup = setup;
  if (more.devlogJson) app.devlog = JSON.parse(more.devlogJson);
  const session = more.sessionJson && parseJson(more.sessionJson);
  if (session) app.session = session;
  return app;
}

export function parseDevlogJson(json: string): Devlog | undefined {
  const found = parseJson(json);
  if (!isRecord(found) || !found.appId) return undefined;
  if (Array.isArray(found.entries)) return found as unknown as Devlog;
  if (!found.original_intent && !found.features && !found.decisions) return undefined;
  // The legacy format stored the build context instead of entries.
  const time = String(found.created || new Date().toISOString());
  const summary = `App DNA v${found.version ?? 1}: ${found.original_intent ?? 'No intent recorded'}`;
  return {
    appId: String(found.appId),
    createdAt: time,
    lastUpdated: time,
    entries: [{ timestamp: time, role: 'devedide', summary }],
  };
}

function toJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
