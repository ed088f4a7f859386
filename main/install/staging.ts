// Everything a package goes through before it is trusted happens in a private staging folder.
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ArtifactReadyInput } from '../../contracts/install/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import {
  readAppV2Manifest,
  readJsonRecord,
  readKivoJson,
} from '../../contracts/package/app-dir-reader.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { hexDigest } from '../../contracts/package/zip/digest.ts';
import { checkFilePaths, isV2ZipHeader, KivoZipError } from '../../contracts/package/zip/rules.ts';
import { unpackKivo, writePackageFiles } from '../../contracts/package/zip/unpack.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { KIVO_JSON } from '../app-home/kivo-json.ts';
import { rebrandAppDir } from '../app-home/rebrand-app-dir.ts';
import { InstallFailure } from './failure.ts';
import { readAnyManifest } from './package-record.ts';

/** Reads the file once, so that the bytes that were checked are the ones that get installed. */
export async function readVerifiedArtifact({
  artifactPath,
  checksum,
}: Pick<ArtifactReadyInput, 'artifactPath' | 'checksum'>): Promise<Buffer> {
  const [, algorithm, expected] =
    /^(sha256|sha512):([0-9a-f]+)$/.exec(checksum.toLowerCase()) ?? [];
  if (!algorithm) {
    throw new InstallFailure('E_CHECKSUM', 'checksum must be "sha256:<hex>" or "sha512:<hex>"');
  }
  const bytes = await readFile(artifactPath).catch((error) => {
    throw new InstallFailure('E_CHECKSUM', `cannot read the package: ${messageOf(error)}`);
  });
  const actual = await hexDigest(bytes, algorithm);
  if (actual === expected) return bytes;
  const message = 'checksum mismatch: the package is damaged or was altered';
  throw new InstallFailure('E_CHECKSUM', message, { expected, actual });
}

/**
 * Unpacks a `.kivo` package, or a JSON object whose `files` member maps paths to texts. Names of the
 * former brand are replaced at once: whatever judges the package must see what will be installed.
 */
export async function extractArtifact(bytes: Buffer, stagingDir: string): Promise<void> {
  if (isV2ZipHeader(bytes)) await unpackKivo(bytes, stagingDir);
  else await writeTextFiles(parseFilesMap(bytes), stagingDir);
  await rebrand(stagingDir);
}

export async function rebrand(stagingDir: string): Promise<void> {
  const { changed, errors } = await rebrandAppDir(stagingDir);
  const { app_id: appId } = readAnyManifest(stagingDir) ?? {};
  if (changed) console.log(`[install] ${appId} content rebranded Quarn→Kivo on install`);
  if (errors.length > 0) {
    console.warn(`[install] ${appId} rebrand-on-install errors:`, errors.slice(0, 5));
  }
}

function parseFilesMap(bytes: Buffer): Record<string, unknown> {
  let artifact: unknown;
  try {
    artifact = JSON.parse(bytes.toString('utf8'));
  } catch {
    throw new KivoZipError('artifact is not a V2 ZIP, a directory, or a JSON stub');
  }
  if (isRecord(artifact) && isRecord(artifact.files)) return artifact.files;
  throw new KivoZipError('artifact JSON has no files[] map');
}

export async function writeTextFiles(
  texts: Record<string, unknown>,
  folder: string,
): Promise<void> {
  checkFilePaths(Object.keys(texts));
  const files = Object.entries(texts).map(([path, text]) => {
    if (typeof text !== 'string') throw new KivoZipError(`artifact file is not text: ${path}`);
    return { path, bytes: Buffer.from(text) };
  });
  await writePackageFiles(files, folder);
}

/** Forces the staged manifest's id to the install id of the caller's choice. */
export async function enforceTargetManifestId(
  stagingDir: string,
  targetAppId: string | undefined,
): Promise<void> {
  const target = targetAppId?.trim();
  const manifest = target && readJsonRecord(stagingDir, 'manifest.json');
  if (!manifest) return;
  const id = normalizeV2IdToV1AppId(target);
  const current = manifest[idFieldOf(manifest)];
  if (current === id) return;
  console.warn(
    current === undefined
      ? `[install] warning: manifest.id missing; setting targetAppId ${id}`
      : `[install] warning: manifest.id ${current} differs from targetAppId ${target}; overriding manifest.id to ${id}`,
  );
  if (id !== target) {
    console.warn(
      `[install] warning: targetAppId ${target} is not reverse-DNS; normalized to ${id} for V2 install`,
    );
  }
  await renameStagedApp(stagingDir, id);
}

/** Changes the app's name in every language. */
export async function renameStagedApp(
  stagingDir: string,
  id: string,
  changeName = (name: string) => name,
): Promise<void> {
  const change = (name: unknown): unknown => {
    if (!isRecord(name)) return isText(name) ? changeName(name) : name;
    return Object.fromEntries(Object.entries(name).map(([locale, text]) => [locale, change(text)]));
  };
  const rename = (manifest: Record<string, unknown>) => ({
    ...manifest,
    [idFieldOf(manifest)]: id,
    name: change(manifest.name),
    localized_name: change(manifest.localized_name),
  });
  const manifest = readJsonRecord(stagingDir, 'manifest.json');
  const legacy = manifest ? undefined : readKivoJson(stagingDir);
  const [file, record] = legacy
    ? [KIVO_JSON, { ...legacy, manifest: rename(legacy.manifest) }]
    : ['manifest.json', rename(manifest ?? {})];
  await writeFile(join(stagingDir, file), JSON.stringify(record, null, 2));
}

/** Every part of the program finds an app by its `index.html`, so one with another entry page gets one. */
export async function leadToEntryPage(stagingDir: string): Promise<void> {
  const entry = readAppV2Manifest(stagingDir)?.entry;
  const indexPage = join(stagingDir, 'index.html');
  if (!entry || existsSync(indexPage)) return;
  const url = entry.split('/').map(encodeURIComponent).join('/');
  const refresh = `<meta http-equiv="refresh" content="0; url=${url}">`;
  await writeFile(indexPage, `<!doctype html><meta charset="utf-8">${refresh}\n`);
}

function idFieldOf({ schema_version, format_version }: Record<string, unknown>): string {
  return schema_version !== 2 && format_version === 1 ? 'app_id' : 'id';
}
