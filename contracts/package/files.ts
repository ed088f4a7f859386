export type PackageBlob =
  { kind: 'text'; content: string } | { kind: 'binary'; content: Uint8Array };

/** A package read into memory, by package path. */
export interface PackageFileMap {
  files: ReadonlyMap<string, PackageBlob>;
}

export type PackageIssueCode =
  'E_BAD_MANIFEST' | 'E_BAD_HANDLER' | 'E_BAD_APP_ID' | 'E_BAD_DNA_SCHEMA' | 'E_MISSING_FILE';

export interface PackageIssue {
  code: PackageIssueCode;
  /** The file concerned. */
  path: string;
  field?: string;
  message: string;
}

export type PackageCheck = { ok: true } | { ok: false; errors: PackageIssue[] };

export function toPackageCheck(errors: PackageIssue[]): PackageCheck {
  return errors.length === 0 ? { ok: true } : { ok: false, errors };
}

export function blobBytes({ content }: PackageBlob): number {
  return typeof content === 'string' ? new TextEncoder().encode(content).length : content.length;
}

/** Valid UTF-8 counts as text; databases are binary even when empty. */
export function toPackageBlob(path: string, bytes: Uint8Array): PackageBlob {
  if (path.endsWith('.db') || bytes.includes(0)) return { kind: 'binary', content: bytes };
  try {
    const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
    return { kind: 'text', content: decoder.decode(bytes) };
  } catch {
    return { kind: 'binary', content: bytes };
  }
}

/** Undefined if the file is missing or binary. */
export function textOfFile({ files }: PackageFileMap, path: string): string | undefined {
  const blob = files.get(path);
  return blob?.kind === 'text' ? blob.content : undefined;
}
