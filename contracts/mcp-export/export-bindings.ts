// Finds the `defineExport({ name: '…' })` calls of an app's script.
import { type CodeRegion, scanScriptCode } from '../page-checks/script-code.ts';

interface ExportBinding {
  /** Undefined unless it is a plain string literal. */
  name: string | undefined;
  /** Of the word `defineExport`, in UTF-8. */
  byteOffset: number;
}

const literalName = /(['"]?)name\1\s*:\s*(['"])([^'"\\\n]*)\2\s*(?=[,}]|\/[/*])/y;

export function findExportBindings(source: string): ExportBinding[] {
  const code = blankNonCode(source);
  const calls = code.matchAll(/(?<![\w$]|function\s+)defineExport\s*(?:\?\.)?\(\s*/g);
  return Array.from(calls, ({ 0: call, index }) => ({
    name: readLiteralName(source, code, index + call.length),
    byteOffset: new TextEncoder().encode(source.slice(0, index)).length,
  }));
}

/** Replaces strings and comments by spaces, so that positions stay the same. */
function blankNonCode(source: string): string {
  const regions: CodeRegion[] = [];
  scanScriptCode(source, 0, source.length, regions);
  let code = '';
  for (const { start, end } of regions) code = code.padEnd(start) + source.slice(start, end);
  return code;
}

/** Looks only at the object's own properties, not at those of a schema or handler inside it. */
function readLiteralName(source: string, code: string, objectStart: number): string | undefined {
  if (code[objectStart] !== '{') return undefined;
  let depth = 1;
  let isAtKey = true;
  for (let at = objectStart + 1; at < code.length && depth > 0; at++) {
    const character = code.charAt(at);
    // Only a quoted key starts in blanked text; an unquoted one there is part of a comment.
    if (isAtKey && (character === 'n' || /['"]/.test(source.charAt(at)))) {
      literalName.lastIndex = at;
      const name = literalName.exec(source)?.[3];
      if (name !== undefined) return name;
    }
    if ('{[('.includes(character)) depth++;
    if ('}])'.includes(character)) depth--;
    if (character.trim() !== '') isAtKey = depth === 1 && character === ',';
  }
  return undefined;
}
