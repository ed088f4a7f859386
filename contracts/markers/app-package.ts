import { isRecord } from '../records.ts';
import { findMarkerJson, parseJson } from './grammar.ts';

/** An app package as an agent delivers it in one JSON text. */
export interface KivoAppPackage {
  manifest: { id: string; name: Record<string, unknown>; [key: string]: unknown };
  html: string;
  prompt?: unknown;
  setup?: unknown;
  session?: unknown;
  devlog?: unknown;
  meta?: unknown;
}

export interface AppPackageExtraction {
  package?: KivoAppPackage;
  /** The raw JSON text, set even if it was rejected. */
  rawJson?: string;
  method: 'marker' | 'code_block' | 'heuristic' | 'failed';
  error?: string;
}

function parseAppPackageJson(json: string): KivoAppPackage | undefined {
  const found = parseJson(json);
  if (!isRecord(found) || !isRecord(found.manifest)) return undefined;
  const { id, name } = found.manifest;
  const complete = typeof id === 'string' && isRecord(name) && typeof found.html === 'string';
  return complete ? (found as unknown as KivoAppPackage) : undefined;
}

/** Looks for a whole app package in a reply: in its marker, in a code block, in the bare text. */
export function extractAppPackage(text: string): AppPackageExtraction {
  const fromMarker = findPackageInMarker(text);
  if (fromMarker?.package) return fromMarker;
  const fromBlock = findPackageInCodeBlocks(text);
  if (fromBlock?.package) return fromBlock;
  return (
    findPackageByBraceScan(text) ??
    fromMarker ??
    fromBlock ?? {
      error:
        'No KivoAppPackage found in response. Expected KIVO_APP_PUSH marker or JSON code block with manifest.',
      method: 'failed',
    }
  );
}

function findPackageInMarker(text: string): AppPackageExtraction | undefined {
  const json = findMarkerJson(text, 'KIVO_APP_PUSH');
  if (json === undefined) return undefined;
  return readCandidate(
    json,
    'marker',
    'KIVO_APP_PUSH marker found but JSON is invalid or missing required fields',
  );
}

function findPackageInCodeBlocks(text: string): AppPackageExtraction | undefined {
  let firstFailure: AppPackageExtraction | undefined;
  for (const [, block = ''] of text.matchAll(/```json[^\S\n]*\n([\s\S]*?)```/g)) {
    if (!block.includes('"manifest"')) continue;
    const found = readCandidate(
      block.trim(),
      'code_block',
      'JSON code block with "manifest" found but structure is invalid',
    );
    if (found.package) return found;
    firstFailure ??= found;
  }
  return firstFailure;
}

function findPackageByBraceScan(text: string): AppPackageExtraction | undefined {
  const start = text.indexOf('{"manifest"');
  if (start < 0) return undefined;
  let depth = 0;
  let inLiteral = false;
  for (let at = start; at < text.length; at++) {
    const char = text[at];
    if (inLiteral && char === '\\') at++;
    else if (char === '"') inLiteral = !inLiteral;
    else if (!inLiteral && char === '{') depth++;
    else if (!inLiteral && char === '}' && --depth === 0) {
      const rawJson = text.slice(start, at + 1);
      const found = parseAppPackageJson(rawJson);
      return found && { package: found, rawJson, method: 'heuristic' };
    }
  }
  return undefined;
}

function readCandidate(
  rawJson: string,
  method: AppPackageExtraction['method'],
  error: string,
): AppPackageExtraction {
  const found = parseAppPackageJson(rawJson);
  return found ? { package: found, rawJson, method } : { rawJson, method, error };
}
