// Two parsers for command lines. The strict one decides what may run without approval and rejects
// all syntax it does not know. The lenient one finds dangerous commands in any line, best effort.

// Quoted text excludes what bash or PowerShell would interpret, including typographic quotes.
const quoted = String.raw`'[^'\p{Cc}‘-„]*'|"[^"$\x60\\!\p{Cc}‘-„]*"`;
const plainWord = String.raw`(?!@)(?:[\p{L}\p{N}_./:=@+-]|${quoted})+`;
const plainToken = new RegExp(String.raw`[ \t]*(?:(&&|\||;)|(${plainWord}))`, 'guy');

/**
 * The commands of a line that consists only of plain words, simple quotes, `&&`, `|` and `;`.
 * Returns undefined for any other line.
 */
export function parsePlainLine(line: string): string[][] | undefined {
  const text = line.trim();
  const commands: string[][] = [[]];
  let parsedLength = 0;
  for (const [token, operator, word = ''] of text.matchAll(plainToken)) {
    parsedLength += token.length;
    if (operator) commands.push([]);
    else commands.at(-1)?.push(word.replace(/'([^']*)'|"([^"]*)"/g, '$1$2'));
  }
  const isPlain = parsedLength === text.length && commands.every((words) => words.length > 0);
  return isPlain ? commands : undefined;
}

interface SimpleCommand {
  words: string[];
  /** The command reads the previous command's output. */
  isPiped: boolean;
}

/** The simple commands of a line, those inside `$( )` and backticks too, without redirections. */
export function scanCommands(line: string): SimpleCommand[] {
  const commands: SimpleCommand[] = [];
  let words: string[] = [];
  let word: string | undefined;
  let quote = '';
  let isPiped = false;
  /** The next word is the file of a redirection. */
  let isRedirected = false;
  const endWord = () => {
    if (word !== undefined && !isRedirected) words.push(word);
    if (word !== undefined) isRedirected = false;
    word = undefined;
  };
  const endCommand = (pipes: boolean) => {
    endWord();
    isRedirected = false;
    // Assignments stand before the program's name.
    while (/^\w+=/.test(words[0] ?? '')) words.shift();
    if (words.length > 0) commands.push({ words, isPiped });
    words = [];
    isPiped = pipes;
  };

  for (let at = 0; at < line.length; at++) {
    const char = line[at] ?? '';
    const opensCommand = quote !== "'" && (char === '`' || (char === '$' && line[at + 1] === '('));
    if (opensCommand) {
      const end = char === '`' ? line.indexOf('`', at + 1) : closingParenthesis(line, at + 1);
      const inner = line.slice(char === '`' ? at + 1 : at + 2, end < 0 ? undefined : end);
      commands.push(...scanCommands(inner));
      word = `${word ?? ''}…`;
      at = end < 0 ? line.length : end;
    } else if (quote) {
      if (char === quote) quote = '';
      else word += char === '\\' && quote === '"' ? (line[++at] ?? '') : char;
    } else if (char === '#' && word === undefined && line[at - 1] !== '{') {
      // Skip a comment, so that a quote in it opens nothing. After `{` it is a length operator.
      while (at + 1 < line.length && line[at + 1] !== '\n') at += 1;
    } else if (char === '"' || char === "'") {
      quote = char;
      word ??= '';
    } else if (char === '\\' && /[\s"'\\$&;|()]/.test(line[at + 1] ?? '')) {
      word = (word ?? '') + line[++at];
    } else if (char === '<' || char === '>') {
      // A number in front is the file descriptor.
      if (/^\d+$/.test(word ?? '')) word = undefined;
      endWord();
      while (/[<>&|]/.test(line[at + 1] ?? '')) at += 1;
      isRedirected = true;
    } else if (/[;&|\n(){}]/.test(char)) {
      endCommand(char === '|' && line[at + 1] !== '|' && line[at - 1] !== '|');
    } else if (/\s/.test(char)) {
      endWord();
    } else {
      word = (word ?? '') + char;
    }
  }
  endCommand(false);
  return commands;
}

function closingParenthesis(line: string, open: number): number {
  let depth = 0;
  for (let at = open; at < line.length; at++) {
    if (line[at] === '(') depth += 1;
    if (line[at] === ')' && --depth === 0) return at;
  }
  return -1;
}
