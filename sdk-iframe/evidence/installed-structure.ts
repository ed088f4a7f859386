// What an installed app declares in its files. A mention in free text declares nothing.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, recordOf } from '../../contracts/records.ts';
import { type Fields, listOf, readJsonOrNull, textOf } from './values.ts';

export interface InstalledStructure {
  capabilities: Set<string>;
  sharedLibs: Set<string>;
  dependencies: Set<string>;
  binaries: unknown[];
  daemons: unknown[];
  python: { declared: boolean };
}

const codeFiles = ['index.html', 'code/app.js', 'app.js', 'main.js'];
const dependencyMaps = ['dependencies', 'devDependencies', 'optionalDependencies'];

/** A missing or malformed file counts as empty. */
export function loadInstalledStructure(folder: string): InstalledStructure {
  const read = (name: string) => readJsonOrNull(folder, name) ?? {};
  const manifests = ['manifest.json', 'kivo.json']
    .map(read)
    .map((file) => (isRecord(file.manifest) ? file.manifest : file));
  const documents = [...manifests, read('handlers.json')];
  const packageJson = read('package.json');
  const sharedLibs = documents.flatMap((document) =>
    namesOf(document.shared_libs || document.sharedLibs, 'name', 'id'),
  );
  const dependencies = new Set([
    ...collectDependencyEvidence(folder),
    // A plan may list them as packages, which an app has no other way to load.
    ...sharedLibs,
    ...documents.flatMap(({ dependencies: declared }) =>
      isRecord(declared) ? Object.keys(declared) : namesOf(declared, 'name', 'id'),
    ),
    ...dependencyMaps.flatMap((map) => Object.keys(recordOf(packageJson[map]))),
  ]);
  const binaries = documents.flatMap((document) => listOf(document.binaries));
  const daemons = documents.flatMap(daemonEntries);
  return {
    capabilities: new Set(documents.flatMap(collectManifestCapabilities)),
    sharedLibs: new Set(sharedLibs),
    dependencies,
    binaries,
    daemons,
    python: {
      declared:
        manifests.some(declaresPython) ||
        [...binaries, ...daemons].map(recordOf).some(runsPython) ||
        dependencies.has('pyodide'),
    },
  };
}

function collectManifestCapabilities(document: Fields): string[] {
  const handlers = listOf(document.handlers).map(recordOf);
  const binaries = listOf(document.binaries).map(recordOf);
  const permissions = recordOf(document.permissions);
  const isGranted = (permission: unknown) => permission === true || listOf(permission).length > 0;
  const writesFiles = ({ outputContract }: Fields) =>
    listOf(outputContract).some((output) => recordOf(output).type === 'fs.write');
  const implied = {
    'fs.appWrite': [document, ...handlers].some(writesFiles),
    'host.process.spawn': binaries.some(({ name }) => name) || isGranted(permissions.process),
    'host.process.daemon': daemonEntries(document).length > 0,
    'host.network.fetch': isGranted(permissions.network),
  };
  return [
    ...[document, ...handlers].flatMap((owner) => namesOf(owner.capabilities, 'id', 'capability')),
    ...namesOf(binaries, 'capability'),
    ...Object.entries(implied).flatMap(([name, isImplied]) => (isImplied ? name : [])),
  ];
}

function daemonEntries(document: Fields): unknown[] {
  const owners = [document, document.process_lifecycle, document.processLifecycle].map(recordOf);
  return [
    ...owners.flatMap(({ daemons }) => listOf(daemons)),
    ...listOf(owners.map(({ daemon }) => daemon)),
  ];
}

/** An app may import a library from an address, without any package file. */
function collectDependencyEvidence(folder: string): string[] {
  const code = codeFiles.map((name) => readTextOrEmpty(join(folder, name))).join('\n');
  const usesFfmpeg = /@ffmpeg\/(?:ffmpeg|core|util)\b|ffmpeg(?:-core)?\.wasm/i.test(code);
  return [
    ...(usesFfmpeg ? ['ffmpeg.wasm', '@ffmpeg/ffmpeg', '@ffmpeg/core'] : []),
    ...(/\bpyodide\b|loadPyodide\s*\(/i.test(code) ? ['pyodide'] : []),
  ];
}

function declaresPython({ python, pyodide, runtimes }: Fields): boolean {
  const kinds = namesOf(runtimes, 'kind', 'name', 'command');
  return Boolean(python || pyodide) || kinds.some((kind) => /python|pyodide/i.test(kind));
}

function runsPython({ name, id, binary, command, args }: Fields): boolean {
  const words = [name, id, binary, command, ...listOf(args)].map((word) => textOf(word));
  return /\bpython[\d.]*\b|pyodide/i.test(words.join(' '));
}

/** Each item is a name, or an object that has it under the first of these keys that is set. */
function namesOf(list: unknown, ...keys: string[]): string[] {
  const nameOf = (item: unknown) =>
    typeof item === 'string' ? item : textOf(keys.map((key) => recordOf(item)[key]).find(Boolean));
  return listOf(list).map(nameOf).filter(Boolean);
}

function readTextOrEmpty(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
