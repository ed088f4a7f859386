import { isRecord, isText } from '../records.ts';
import { refuse, show } from './problem.ts';

export const integrityPattern = /^sha(256|384|512)-[A-Za-z0-9+/]+={0,2}$/;

/** Checks only the list's shape; the libraries are resolved when the app is loaded. */
export function checkSharedLibs({ shared_libs }: Record<string, unknown>): void {
  if (shared_libs === undefined) return;
  if (!Array.isArray(shared_libs)) refuse('shared_libs must be an array if present');
  for (const [index, lib] of shared_libs.entries()) checkSharedLib(lib, `shared_libs[${index}]`);
}

function checkSharedLib(lib: unknown, field: string): void {
  if (lib === '') refuse(`${field} string entry must be a non-empty curated lib id`);
  if (typeof lib === 'string') return;
  if (!isRecord(lib)) {
    refuse(`${field} must be a string (curated lib id) or an object (CustomSharedLib)`);
  }
  for (const member of ['id', 'version', 'global', 'cdn']) {
    if (!isText(lib[member])) refuse(`${field}.${member} must be a non-empty string`);
  }
  const { cdn, cdnFallback, integrity, sizeKb, cors_anonymous } = lib;
  if (!String(cdn).startsWith('https://')) {
    refuse(`${field}.cdn must start with https:// (no http:// or file://), got ${show(cdn)}`);
  }
  if (cdnFallback !== undefined) {
    if (!isText(cdnFallback)) {
      refuse(`${field}.cdnFallback must be a non-empty string if present`);
    }
    if (!cdnFallback.startsWith('https://')) {
      refuse(`${field}.cdnFallback must start with https:// if present, got ${show(cdnFallback)}`);
    }
  }
  if (!isText(integrity)) {
    refuse(
      `${field}.integrity is required: a Subresource Integrity digest of the form 'sha(256|384|512)-<base64>'. Generate with: curl <cdn> | openssl dgst -sha384 -binary | openssl base64 -A`,
    );
  }
  if (!integrityPattern.test(integrity)) {
    refuse(`${field}.integrity must match ${integrityPattern}, got ${show(integrity)}`);
  }
  if (sizeKb !== undefined && !(Number.isFinite(sizeKb) && Number(sizeKb) >= 0)) {
    refuse(`${field}.sizeKb must be a non-negative number if present, got ${show(sizeKb)}`);
  }
  if (cors_anonymous !== undefined && typeof cors_anonymous !== 'boolean') {
    refuse(`${field}.cors_anonymous must be a boolean if present, got ${show(cors_anonymous)}`);
  }
}
