// Finds the `defineExport({ name: '…' })` calls of an app's script.
import { type CodeRegion, scanScriptCode } from '../markup/script-code.ts';

interface ExportBinding {
  /** Undefined unless it is a plain string literal. */
  name: string | undefined;
  /** Of the word `defineExport`, in UTF-8. */
  byteOffset: number;
}

const literalName = /(['"]?)name\1\s*:\s*(['"])([^'"\\\n]*)\2\s*(?=[,}]|\/[/*])/y;

export function findExportBindings(source: string): ExportBinding[] {
  const code = blankNonCode(source);
  const calls = [...code.matchAll(/(?<![\w$]|function\s+)defineExport\s*(?:\?\.)?\(\s*/g)].map(
    ({ 0: call, index }) => ({ index, objectStart: index + call.length }),
  );
  const objects = calls.map((call) => call.objectStart).filter((start) => code[start] === '{');
  const names = readLiteralNames(source, code, new Set(objects));
  let counted = 0;
  let byteOffset = 0;
  return calls.map(({ index, objectStart }) => {
    byteOffset += Buffer.byteLength(source.slice(counted, index));
    counted = index;
    return { name: names.get(objectStart), byteOffset };
  });
}

/** Replaces strings and comments by spaces, so that positions stay the same. */
function blankNonCode(source: string): string {
  const regions: CodeRegion[] = [];
  scanScriptCode(source, 0, source.length, regions);
  let code = '';
  for (const { start, end } of regions) code = code.padEnd(start) + source.slice(start, end);
  return code;
}

/**
 * The names by where their object starts. Looks only at the object's own properties, not at those of
 * a schema or handler inside it.
 */
function readLiteralNames(source: string, code: string, objectStarts: ReadonlySet<number>) {
  const names = new Map<number, string>();
  const open: { start: number; isAtKey: boolean }[] = [];
  for (let at = 0; at < code.length; at++) {
    const character = code.charAt(at);
    const object = open.at(-1);
    // Only a quoted key starts in blanked text; an unquoted one there is part of a comment.
    if (object?.isAtKey && (character === 'n' || /['"]/.test(source.charAt(at)))) {
      literalName.lastIndex = at;
      const name = literalName.exec(source)?.[3];
      if (name !== undefined && !names.has(object.start)) names.set(object.start, name);
    }
    if (object && character.trim() !== '') {
      object.isAtKey = character === ',' && objectStarts.has(object.start);
    }
    if ('{[('.includes(character)) {
      open.push({ start: at, isAtKey: objectStarts.has(at) });
    }
    if ('}])'.includes(character)) open.pop();
  }
  return names;
}
