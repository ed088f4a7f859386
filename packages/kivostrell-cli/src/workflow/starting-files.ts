// What a workspace holds before anybody has written to it.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import {
  PLACEHOLDER_PAGE_TEXT,
  WORKSPACE_FILES,
} from '../../../../contracts/authoring/workspace.ts';
import { parseJson } from '../../../../contracts/markers/grammar.ts';
import {
  readKivoJson,
  readNormalizedManifest,
  readV2Manifest,
} from '../../../../contracts/package/app-dir-reader.ts';
import { listAppFiles } from '../../../../contracts/package/read-app-folder.ts';
import { isRecord, isText } from '../../../../contracts/records.ts';

export const toJsonFile = (value: object) => `${JSON.stringify(value, null, 2)}\n`;

const PLACEHOLDER_NAME = 'New app';

const placeholderPage = `<!doctype html>
<html>
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${PLACEHOLDER_NAME}</title>
  </head>
  <body>
    <p>${PLACEHOLDER_PAGE_TEXT}</p>
  </body>
</html>
`;

/** Without a shape, so that the app list shows the first letter of the name. */
const placeholderIcon = '<!-- White shapes for a view box of 24 by 24 -->\n';

const specNames = [
  'app-spec',
  'binding-map',
  'capability-plan',
  'design-manifest',
  'interaction-contract',
  'runtime-contract',
];

/** Files that exist are kept. */
export function writeStartingFiles(dir: string, appId: string): void {
  const files = {
    'manifest.json': toJsonFile({
      schema_version: 2,
      id: appId,
      version: '1.0.0',
      name: PLACEHOLDER_NAME,
      description: '',
      entry: 'index.html',
      icon: { svg: 'icons/icon.svg' },
      capabilities: ['ui', 'storage'],
    }),
    'index.html': placeholderPage,
    'icons/icon.svg': placeholderIcon,
    'handlers.json': toJsonFile({ format_version: 2, tools: [] }),
    'code/app.js': '// Script for index.html, if it links this file.\n',
    'code/app.css': '/* Styles for index.html, if it links this file. */\n',
    ...Object.fromEntries(specNames.map((name) => [`spec/${name}.json`, '{}\n'])),
  };
  for (const [path, content] of Object.entries(files)) {
    if (!existsSync(join(dir, path))) writeFileSync(withFolder(join(dir, path)), content);
  }
}

/** A stopped agent can leave a manifest that is cut off, or that names another app. */
export function repairManifest(dir: string, appId: string): void {
  const path = join(dir, 'manifest.json');
  if (!existsSync(path)) return;
  const manifest = parseJson(readFileSync(path, 'utf8'));
  if (!isRecord(manifest)) {
    renameSync(path, withFolder(join(dir, WORKSPACE_FILES.toolFolder, 'broken-manifest.json')));
  } else if (manifest.id !== appId) {
    writeFileSync(path, toJsonFile({ ...manifest, id: appId }));
  }
}

/** Agents forget to name an app, and the user would look for "New app" in the app list. */
export function replacePlaceholderName(dir: string): void {
  const [manifestPath, pagePath] = [join(dir, 'manifest.json'), join(dir, 'index.html')];
  if (!existsSync(manifestPath) || !existsSync(pagePath)) return;
  const manifest = parseJson(readFileSync(manifestPath, 'utf8'));
  if (!isRecord(manifest) || manifest.name !== PLACEHOLDER_NAME) return;
  const title = /<title[^<>]*>([^<]*)/i.exec(readFileSync(pagePath, 'utf8'))?.[1];
  const name = title?.replaceAll('&amp;', '&').trim();
  if (name && name.length <= 40) writeFileSync(manifestPath, toJsonFile({ ...manifest, name }));
}

/** One v2 manifest replaces both forms, and every install creates its own identity database. */
const uncopiedFiles = ['manifest.json', 'manifest.v2.json', 'dna.db'];

export function copyInstalledApp(appDir: string, dir: string, appId: string): void {
  for (const path of listAppFiles(appDir).filter((path) => !uncopiedFiles.includes(path))) {
    copyFileSync(join(appDir, path), withFolder(join(dir, path)));
  }
  // Packing writes the file list afresh.
  const { entries: _stale, ...manifest } = readV2Manifest(appDir) ?? upgradeManifest(appDir, appId);
  writeFileSync(join(dir, 'manifest.json'), toJsonFile(manifest));
}

function upgradeManifest(appDir: string, id: string): Record<string, unknown> {
  const { format_version, entry_html, permissions, capabilities, ...legacy } = {
    ...readKivoJson(appDir)?.manifest,
    ...readNormalizedManifest(appDir),
  };
  return {
    version: '1.0.0',
    name: id,
    ...legacy,
    schema_version: 2,
    id,
    entry: entry_html ?? 'index.html',
    capabilities: [...new Set([permissions, capabilities].flat().filter(isText))],
  };
}

function withFolder(path: string): string {
  mkdirSync(dirname(path), { recursive: true });
  return path;
}
