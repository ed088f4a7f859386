import { type CodeRegion, findScriptCodeRegions } from '../markup/script-code.ts';

const declaration = /[{}]|\b(?:let|const)(?=\s+(?:state|__qv\w*)\b)/g;

/**
 * Older pages declare `state` themselves, which would shadow the runtime's global. Rewritten as a
 * top-level `var`, it refers to that global. The text keeps its length, so that reported lines and
 * columns stay correct.
 */
export function stripReservedIdentifiers(html: string): string {
  const regions: CodeRegion[] = [];
  findScriptCodeRegions(html, regions);
  const pieces: string[] = [];
  let copied = 0;
  for (const region of regions) {
    const { start, end } = region;
    let { depth } = region;
    for (const { 0: found, index } of html.slice(start, end).matchAll(declaration)) {
      if (found === '{') depth++;
      else if (found === '}') depth--;
      else if (depth === 0) {
        const at = start + index;
        pieces.push(html.slice(copied, at), 'var'.padEnd(found.length));
        copied = at + found.length;
      }
    }
  }
  return pieces.join('') + html.slice(copied);
}
