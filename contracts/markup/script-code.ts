import { findRawTextEnd, readAttribute, TagReader } from './tags.ts';

/** A stretch of script code outside strings and comments, `end` excluded. */
export interface CodeRegion {
  start: number;
  end: number;
  /** How many braces are open where it starts. */
  depth: number;
}

const executableTypes = new Set([
  'text/javascript',
  'application/javascript',
  'application/ecmascript',
  'module',
]);

/** Adds the code regions of every script element that a browser would run. */
export function findScriptCodeRegions(html: string, regions: CodeRegion[]): void {
  for (const { start, end, isExecutable } of findScripts(html)) {
    if (isExecutable) scanScriptCode(html, start, end, regions);
  }
}

interface ScriptContent {
  start: number;
  end: number;
  isExecutable: boolean;
}

export function* findScripts(html: string): Generator<ScriptContent> {
  const tags = new TagReader(html, { skipsComments: true });
  for (let tag = tags.next(); tag; tag = tags.next()) {
    if (tag.isClosing || (tag.name !== 'script' && tag.name !== 'style')) continue;
    const found = findRawTextEnd(html, tag.name, tag.end);
    const end = found < 0 ? html.length : found;
    if (tag.name === 'script' && end > tag.end) {
      const type = readAttribute(html, tag, 'type');
      yield {
        start: tag.end,
        end,
        isExecutable: !type || executableTypes.has(type.trim().toLowerCase()),
      };
    }
    tags.position = end;
  }
}

/**
 * Adds the code regions between two positions and returns the end position. Regular expression
 * literals are not recognised: a quote inside one opens a string.
 */
export function scanScriptCode(
  text: string,
  start: number,
  end: number,
  regions: CodeRegion[],
): number {
  // Brace depths at which a template's substitutions were opened.
  const substitutions: number[] = [];
  let depth = 0;
  let codeStart = start;
  let codeDepth = depth;
  let at = start;
  const startCode = (position: number) => {
    at = Math.min(position, end);
    codeStart = at;
    codeDepth = depth;
  };
  const endCode = (position: number) => {
    if (position > codeStart) regions.push({ start: codeStart, end: position, depth: codeDepth });
  };
  /** Skips a template literal's text; code resumes after it or in its next substitution. */
  const skipTemplate = (from: number) => {
    let position = from;
    while (position < end && text[position] !== '`') {
      if (text.startsWith('${', position)) {
        substitutions.push(++depth);
        startCode(position + 2);
        return;
      }
      position += text[position] === '\\' ? 2 : 1;
    }
    startCode(position + 1);
  };
  while (at < end) {
    if (!isMark(text.charCodeAt(at))) {
      at++;
      continue;
    }
    const character = text[at];
    const next = character === '/' ? text[at + 1] : undefined;
    if (character === "'" || character === '"') {
      endCode(at);
      startCode(skipString(text, at + 1, end, character));
    } else if (character === '`') {
      endCode(at);
      skipTemplate(at + 1);
    } else if (next === '/') {
      endCode(at);
      startCode(after(text, '\n', at + 2, end));
    } else if (next === '*') {
      endCode(at);
      startCode(after(text, '*/', at + 2, end));
    } else {
      at++;
      if (character === '{') depth++;
      else if (character === '}' && substitutions.at(-1) === depth--) {
        substitutions.pop();
        endCode(at);
        skipTemplate(at);
      }
    }
  }
  endCode(end);
  return end;
}

/** The scanner only stops at quotes, "/", "{" and "}". */
function isMark(code: number): boolean {
  return (
    code === 0x22 ||
    code === 0x27 ||
    code === 0x2f ||
    code === 0x60 ||
    code === 0x7b ||
    code === 0x7d
  );
}

function skipString(text: string, from: number, end: number, quote: string): number {
  const closing = quote.charCodeAt(0);
  let position = from;
  while (position < end) {
    const code = text.charCodeAt(position);
    if (code === closing) break;
    position += code === 0x5c ? 2 : 1;
  }
  return position + 1;
}

function after(text: string, mark: string, from: number, end: number): number {
  // Bounded on purpose: `indexOf` would search past the end every time, which is quadratic.
  const first = mark.charCodeAt(0);
  let position = from;
  while (position < end) {
    if (text.charCodeAt(position) === first && text.startsWith(mark, position)) break;
    position++;
  }
  return position + mark.length;
}

const functionPattern = /\bfunction\s+([A-Za-z_$][\w$]*)\s*\(/g;
const classPattern = /\bclass\s+([A-Za-z_$][\w$]*)/g;
const bindingPattern = /\b(?:const|let|var)\s+([A-Za-z_$][\w$]*)\s*=\s*/g;

/** The functions and classes that the page's scripts define, for an agent's overview. */
export function listScriptSymbols(html: string): string[] {
  const symbols = new Set<string>();
  for (const { start, end } of findScripts(html)) {
    const code = html.slice(start, end);
    for (const [, name] of code.matchAll(functionPattern)) symbols.add(`function ${name}()`);
    for (const [, name] of code.matchAll(classPattern)) symbols.add(`class ${name}`);
    for (const name of findArrowBindings(code)) symbols.add(`const ${name} = () =>`);
  }
  return [...symbols];
}

function* findArrowBindings(code: string): Generator<string> {
  const parameter = /[A-Za-z_$][\w$]*/y;
  const arrow = /\s*=>/y;
  // Cache the next ")": searching from each binding could rescan the rest of the text every time.
  let closing = -1;
  for (const {
    0: { length },
    1: name = '',
    index,
  } of code.matchAll(bindingPattern)) {
    const value = index + length;
    if (code[value] === '(') {
      if (closing < value) closing = code.indexOf(')', value);
      if (closing < 0) closing = code.length;
      arrow.lastIndex = closing + 1;
    } else {
      parameter.lastIndex = value;
      if (!parameter.test(code)) continue;
      arrow.lastIndex = parameter.lastIndex;
    }
    if (arrow.test(code)) yield name;
  }
}
