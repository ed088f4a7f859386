import { isPackagePath } from '../package/paths.ts';
import { isRecord, isText } from '../records.ts';
import { isIntegerWithin, isSha256, refuse, show } from './problem.ts';

type Manifest = Record<string, unknown>;

export function checkSchemaVersion({ schema_version }: Manifest): void {
  if (schema_version !== 2) refuse(`schema_version must be exactly 2, got ${show(schema_version)}`);
}

export function checkRequiredText(manifest: Manifest, member: string): void {
  const kind = member === 'version' ? 'semver string' : 'string';
  if (!isText(manifest[member])) refuse(`${member} must be a non-empty ${kind}`);
}

export function checkOptionalText(manifest: Manifest, member: string): void {
  const value = manifest[member];
  if (value !== undefined && typeof value !== 'string') {
    refuse(`${member} must be a string if present`);
  }
}

export function checkEntryPath({ entry }: Manifest): void {
  if (!isPackagePath(entry)) refuse('entry must be a POSIX relative path');
}

export function checkIcon({ icon }: Manifest): void {
  if (icon === undefined) return;
  if (!isRecord(icon)) refuse('icon must be an object');
  if (!isPackagePath(icon.svg)) refuse('icon.svg must be a POSIX relative path');
  if (icon.sizes === undefined) return;
  if (!isRecord(icon.sizes)) refuse('icon.sizes must be an object');
  for (const [size, path] of Object.entries(icon.sizes)) {
    if (!/^\d+$/.test(size)) {
      refuse(`icon.sizes key ${show(size)} must be numeric string (pixel size)`);
    }
    if (!isPackagePath(path)) refuse(`icon.sizes[${size}] must be a POSIX relative path`);
  }
}

export function checkTextList(manifest: Manifest, member: string): void {
  const list = manifest[member];
  if (list === undefined) return;
  if (!Array.isArray(list)) refuse(`${member} must be an array if present`);
  if (!list.every((item) => typeof item === 'string'))
    refuse(`${member}[] entries must be strings`);
}

export function checkEntries({ entries, entry }: Manifest): void {
  if (!Array.isArray(entries)) refuse('entries[] is required and must be an array');
  if (entries.length === 0) refuse('entries[] must not be empty');
  const paths = new Set<unknown>();
  for (const [index, file] of entries.entries()) {
    const field = `entries[${index}]`;
    if (!isRecord(file)) refuse(`${field} must be an object`);
    const { path, sha256, size } = file;
    if (!isPackagePath(path)) {
      refuse(`${field}.path must be a POSIX relative path with no traversal, got ${show(path)}`);
    }
    if (!isSha256(sha256)) {
      refuse(`${field}.sha256 must be 64 lowercase hex chars, got ${show(sha256)}`);
    }
    if (!isIntegerWithin(size, 0)) {
      refuse(`${field}.size must be a non-negative integer, got ${show(size)}`);
    }
    if (paths.has(path)) refuse(`entries[] contains duplicate path ${show(path)}`);
    paths.add(path);
  }
  if (!paths.has(entry)) {
    refuse(`entries[] does not include the declared entry path ${show(entry)}`);
  }
}
