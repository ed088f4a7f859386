// Builds the JSON package of an app that is a single page, from its record and its side files.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { promptOfDna } from '../../../contracts/sharing/prompt-dna.ts';
import type { ConfigurablePackage } from '../../../contracts/sharing/setup.ts';
import { createShareablePackage } from '../../../contracts/sharing/shareable-package.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, type KivoAppEntry, type KivoAppPackage } from './app-entry.ts';
import { loadAppHtml, loadAppSession, readAppFile, toJsonFile } from './app-files.ts';

/** v2 packages ignore both. */
export interface ExportOpts {
  includePromptHistory?: boolean;
  includeConfig?: boolean;
}

export async function exportKivoFileAsBlob(app: KivoAppEntry, options: ExportOpts = {}) {
  const { includePromptHistory: includeHistory, includeConfig } = options;
  const toShareable = (pkg: KivoAppPackage) =>
    createShareablePackage(pkg as KivoAppPackage & ConfigurablePackage, {
      includeHistory,
      includeConfig,
    });
  const appId = appIdOf(app);
  const html = app.package.html || (await loadAppHtml(appId));
  if (!html && !app.package.code) throw new Error(`The page of ${appId} could not be read`);

  const pkg: KivoAppPackage = toShareable({ ...app.package, html });
  await fillPrompt(pkg);
  pkg.setup = (await readAppJson(appId, 'setup.json')) ?? pkg.setup;
  pkg.devlog ??= await readAppJson(appId, 'devlog.json');
  // Older apps keep their prompt in the session.
  for (const record of includeHistory ? [] : [pkg.session, pkg.session?.prompt]) {
    if (isRecord(record)) delete record.history;
  }
  // Once more, since the side files bring history of their own and may name other secrets.
  return new Blob([toJsonFile(toShareable(pkg))], { type: 'application/json' });
}

async function fillPrompt(pkg: KivoAppPackage): Promise<void> {
  const appId = pkg.manifest.id;
  const stored = promptOfDna(await readAppJson(appId, 'dna.json'));
  if (stored || !pkg.prompt?.seed?.goal) {
    pkg.prompt = stored ?? barePrompt(pkg.session ?? (await loadAppSession(appId)));
    delete pkg.session;
  }
  const { model_lineage: lineage } = pkg.prompt;
  if (Array.isArray(lineage) && lineage.length > 0) return;
  const engine = await desktopAPI()
    ?.kivoagentGetRuntimeMetadata?.()
    .catch(() => null);
  if (engine?.model) pkg.prompt.model_lineage = [engine.model];
}

function barePrompt(session: Record<string, unknown> | undefined) {
  const goal = isText(session?.original_intent) ? session.original_intent : '';
  return { seed: { goal, constraints: [], acceptance_tests: [] }, current: { goal, notes: '' } };
}

async function readAppJson(appId: string, name: string) {
  const content = parseJson((await readAppFile(appId, name)) ?? '');
  return isRecord(content) ? content : undefined;
}
