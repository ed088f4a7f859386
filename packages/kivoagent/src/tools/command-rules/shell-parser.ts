// Two parsers for command lines. The strict one decides what may run without approval and rejects
// all syntax it does not know. The lenient one finds dangerous commands in any line, best effort.

// Quoted text excludes what bash or PowerShell would interpret, including typographic quotes.
const quoted = String.raw`'[^'\p{Cc}‘-„]*'|"[^"$\x60\\!\p{Cc}‘-„]*"`;
const plainWord = String.raw`(?!@)(?:[\p{L}\p{N}_./:=@+-]|${quoted})+`;
const plainToken = new RegExp(String.raw`[ \t]*(?:(&&|\||;)|(${plainWord}))`, 'guy');
/**
 * Also patterns and the home folder, which only change what a command names, discarded messages, and how `find`
 * hands over its files.
 */
const home = String.raw`\$(?:HOME|\{HOME\})(?![\p{L}\p{N}_])`;
const readingWord = String.raw`(?!@)(?:[\p{L}\p{N}_./:=@+,%~*?^-]|\{\}|\\;|${home}|${quoted}|"(?:${home}|[^"$\x60\\!\p{Cc}‘-„])*")+`;
const readingToken = new RegExp(
  String.raw`[ \t]*(?:\d?>[ \t]*(?:/dev/null|&\d)(?=[\s;|]|$)|(&&|\|\|?|;|\n\s*)|(${readingWord}))`,
  'guy',
);

/**
 * The commands of a line that consists only of plain words, simple quotes, `&&`, `|` and `;`.
 * Returns undefined for any other line. `isForReading` takes more, which is safe if the commands only read.
 */
export function parsePlainLine(line: string, isForReading = false): string[][] | undefined {
  const text = process.platform === 'win32' ? fromPowerShell(line.trim()) : line.trim();
  if (text === undefined) return undefined;
  const commands: string[][] = [[]];
  let parsedLength = 0;
  for (const [token, operator, word] of text.matchAll(isForReading ? readingToken : plainToken)) {
    parsedLength += token.length;
    if (operator) commands.push([]);
    else if (word) commands.at(-1)?.push(word.replace(/'([^']*)'|"([^"]*)"/g, '$1$2'));
  }
  const isPlain = parsedLength === text.length && commands.every((words) => words.length > 0);
  return isPlain ? commands : undefined;
}

/** Its backslashes escape nothing. Undefined for a path of another computer, which would hear of it. */
function fromPowerShell(line: string): string | undefined {
  const text = line.replaceAll('\\', '/').replace(/^\(([^()]+)\)(\.\w+)+/, '$1');
  return /(^|[\s'"=])\/\//.test(text) ? undefined : text;
}

export interface SimpleCommand {
  words: string[];
  /** The values of the variables that are set in front of the program or in its place. */
  assigned: string[];
  /** The files that its output replaces. */
  outputs: string[];
  /** The files that become its input. */
  inputs: string[];
  /** The command reads the previous command's output, or that of a command in `<( )`. */
  isPiped: boolean;
  /** The text of its here-documents. */
  input: string;
}

interface HereDocument {
  command: SimpleCommand;
  end: string;
  /** The shell runs no commands in it. */
  isQuoted: boolean;
}

/** What the word after an operator is: a file, or the text that the command reads. */
type Redirection =
  'output' | 'addition' | 'input' | 'descriptor' | 'text' | 'document' | 'quoted document';

/** Stands for the output of a command within a word. */
export const unknownText = '…';

const noCommand = (): SimpleCommand => {
  return { words: [], assigned: [], outputs: [], inputs: [], isPiped: false, input: '' };
};

/** The simple commands of a line, those inside `$( )` and backticks too. */
export function scanCommands(line: string): SimpleCommand[] {
  const commands: SimpleCommand[] = [];
  let command = noCommand();
  let word: string | undefined;
  let quote = '';
  /** What the next word is the file of. */
  let redirection: Redirection | undefined;
  const hereDocuments: HereDocument[] = [];
  const endWord = () => {
    if (word === undefined) return;
    if (!redirection) command.words.push(word);
    if (redirection === 'output') command.outputs.push(word);
    if (redirection === 'input') command.inputs.push(word);
    if (redirection === 'text') command.input += word;
    if (redirection?.endsWith('document')) {
      hereDocuments.push({ command, end: word, isQuoted: redirection !== 'document' });
    }
    redirection = undefined;
    word = undefined;
  };
  const endCommand = (pipes: boolean) => {
    endWord();
    redirection = undefined;
    // Assignments stand before the program's name.
    while (/^\w+=/.test(command.words[0] ?? '')) {
      command.assigned.push((command.words.shift() ?? '').replace(/^\w+=/, ''));
    }
    const { words, assigned, outputs, inputs } = command;
    const isEmpty = words.length + assigned.length + outputs.length === 0;
    // `$(<file)` prints the file.
    if (isEmpty && inputs.length > 0) words.push('cat', ...inputs);
    if (!isEmpty || inputs.length > 0) commands.push(command);
    command = { ...noCommand(), isPiped: pipes };
  };
  /** Scans the command that opens at a parenthesis or backtick, and returns where it ends. */
  const scanInner = (open: number): number => {
    const end = line[open] === '`' ? line.indexOf('`', open + 1) : closingParenthesis(line, open);
    commands.push(...scanCommands(line.slice(open + 1, end < 0 ? undefined : end)));
    return end < 0 ? line.length : end;
  };

  for (let at = 0; at < line.length; at++) {
    const char = line[at] ?? '';
    const next = line[at + 1] ?? '';
    if (quote !== "'" && (char === '`' || (char === '$' && next === '('))) {
      word = `${word ?? ''}${unknownText}`;
      at = scanInner(char === '`' ? at : at + 1);
    } else if (quote) {
      if (char === quote) quote = '';
      else word += char === '\\' && quote === '"' ? (line[++at] ?? '') : char;
    } else if (char === '#' && word === undefined && line[at - 1] !== '{') {
      // Skip a comment, so that a quote in it opens nothing. After `{` it is a length operator.
      while (at + 1 < line.length && line[at + 1] !== '\n') at += 1;
    } else if (char === '"' || char === "'") {
      quote = char;
      word ??= '';
    } else if (char === '\\' && /[\s"'\\$&;|()]/.test(next)) {
      word = (word ?? '') + line[++at];
    } else if ((char === '<' || char === '>') && next === '(') {
      endWord();
      redirection = undefined;
      if (char === '<') command.isPiped = true;
      at = scanInner(at + 1);
    } else if (char === '<' || char === '>') {
      // A number in front is the file descriptor.
      if (/^\d+$/.test(word ?? '')) word = undefined;
      endWord();
      const [operator = char] = /^[<>&|]+/.exec(line.slice(at, at + 4)) ?? [];
      at += operator.length - 1;
      redirection = redirectionOf(operator, line.slice(at + 1, at + 40));
      if (redirection?.endsWith('document') && line[at + 1] === '-') at += 1;
    } else if (char === '{' && next === '}') {
      // `find` and `xargs` put files in its place, and more of their options can follow.
      word = `${word ?? ''}{}`;
      at += 1;
    } else if (/[;&|\n(){}]/.test(char)) {
      endCommand(char === '|' && next !== '|' && line[at - 1] !== '|');
      if (char === '\n') at = takeHereDocuments(line, at, hereDocuments.splice(0), commands);
    } else if (/\s/.test(char)) {
      endWord();
    } else {
      word = (word ?? '') + char;
    }
  }
  endCommand(false);
  return commands;
}

function redirectionOf(operator: string, rest: string): Redirection {
  if (operator === '<<<') return 'text';
  if (operator === '<<') return /^-?\s*['"\\]/.test(rest) ? 'quoted document' : 'document';
  // The target may be another descriptor, such as in `2>&1`.
  const isDescriptor = operator.endsWith('&') && /^[\d-]/.test(rest);
  if (operator === '>>') return 'addition';
  if (isDescriptor) return 'descriptor';
  return operator.startsWith('<') ? 'input' : 'output';
}

/** Gives the documents that begin after a line break to their commands, and returns where they end. */
function takeHereDocuments(
  line: string,
  lineBreak: number,
  documents: HereDocument[],
  commands: SimpleCommand[],
): number {
  let at = lineBreak;
  for (const { command, end, isQuoted } of documents) {
    const lines = line.slice(at + 1).split('\n');
    const length = lines.findIndex((text) => text.trim() === end);
    const text = lines.slice(0, length < 0 ? undefined : length).join('\n');
    command.input += text;
    // Like a text in double quotes, whose inner commands come before the command that it seems to be.
    if (!isQuoted) commands.push(...scanCommands(`"${text.replaceAll('"', '')}"`).slice(0, -1));
    if (length < 0) return line.length;
    at += text.length + (length > 0 ? 1 : 0) + (lines[length] ?? '').length + 1;
  }
  return at;
}

function closingParenthesis(line: string, open: number): number {
  let depth = 0;
  for (let at = open; at < line.length; at++) {
    if (line[at] === '(') depth += 1;
    if (line[at] === ')' && --depth === 0) return at;
  }
  return -1;
}
