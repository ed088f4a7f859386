// Recognizes Python scripts that only calculate, or only read files: they reach no program or network.

/**
 * Values lead to the interpreter in more ways than a list can hold, each by a name after a dot. So only these
 * pass. `format` is none of them, as its text can name any other.
 */
const attributes = new Set(
  (
    'append add extend insert pop remove sort reverse index count copy clear update items keys values get ' +
    'setdefault discard union intersection difference join split splitlines strip lstrip rstrip replace ' +
    'upper lower title capitalize startswith endswith find ljust rjust center zfill isdigit isalpha ' +
    'ceil floor trunc sqrt pow exp log log10 log2 sin cos tan asin acos atan atan2 degrees radians pi e ' +
    'hypot gcd lcm comb perm factorial fsum prod isclose mean fmean median mode stdev pstdev variance ' +
    'date time datetime timedelta today now year month day hour minute second days seconds weekday ' +
    'isoweekday isocalendar isoformat strftime strptime fromisoformat total_seconds ' +
    'Decimal quantize Fraction numerator denominator Counter most_common defaultdict ' +
    'read readline readlines reader DictReader load loads dumps'
  ).split(' '),
);
/** What else reaches an attribute by its text, or a file. The rest of Python's own names only calculate. */
const refusedNames =
  /^(_.+|class|match|case|import|from|type|os|open|exec|eval|compile|getattr|setattr|delattr|vars|globals|locals|input|breakpoint|help|license|credits|copyright|exit|quit)$/;

const module = '(?:math|statistics|datetime|decimal|fractions|collections|csv|json)';
const alias = '(?: as \\w+)?';
const imports = new RegExp(
  `^[ \\t]*(?:import ${module}${alias}(?:, ${module}${alias})*|from ${module} import ([\\w, ]+))[ \\t]*$`,
  'gm',
);
const commentOrString =
  /#[^\n\r]*|(?<!\w)(\w*)(?:("""|''')((?:\\[\s\S]|(?!\2)[^\\])*)\2|(["'])((?:\\[\s\S]|(?!\4)[^\\\n\r])*)\4)/g;
const field = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)?\}/g;
const names = /(\.[\s\\]*)?(?<![\p{L}\p{M}\p{N}_])([\p{L}_][\p{L}\p{M}\p{N}_]*)/gu;

/** They stand for texts: for one such as "r", and for all others. Python has no such signs. */
const readingMode = '§';
const otherText = '¶';
const argument = String.raw`(?:[^(),*=]|\((?:[^()*]|\([^()*]*\))*\))+`;
const option = String.raw`,\s*(?:(?:mode\s*=\s*)?${readingMode}|(?:encoding|newline|errors)\s*=[^(),*]*)`;
const openToRead = new RegExp(String.raw`\bopen\s*(\(${argument}(?:${option})*\s*\))`, 'g');
const pathFunction = /\bos\.path\.(expanduser|join|basename|exists)\b/g;
/** It may have no other name: elsewhere, `os` itself is refused. */
const importOfPaths = /^[ \t]*import ((csv|json), )?os(, (csv|json))?[ \t]*$/gm;

export const onlyCalculates = (script: string): boolean => isHarmless(codeOf(script));

/** On Windows, the name of a file can be the address of a server. */
export const onlyReadsFiles = (script: string): boolean =>
  process.platform !== 'win32' &&
  isHarmless(
    codeOf(script)
      .replace(importOfPaths, '')
      .replace(pathFunction, 'known')
      .replace(openToRead, 'known$1'),
  );

/** Without comments and texts. A quote is left where something else than a text may be in it. */
function codeOf(script: string): string {
  // In another encoding, a comment can be code.
  if (/^[ \t\f]*#.*coding[:=]/m.test(script)) return '"';
  return (
    script
      .replace(commentOrString, (found: string, prefix = '', _1, long, _2, short) => {
        if (found.startsWith('#')) return '';
        const text: string = long ?? short ?? '';
        if (/[ft]/i.test(prefix)) return codeIn(text);
        return `${prefix} ${/^r[bt]?$/.test(text) ? readingMode : otherText} `;
      })
      // Python takes names in any form of their letters.
      .normalize('NFKC')
  );
}

function isHarmless(stripped: string): boolean {
  const code = stripped.replace(imports, (_, imported: string = '') =>
    imported.replace(/\w+/g, '.$&'),
  );
  if (/["']/.test(code)) return false;
  return [...code.matchAll(names)].every(([, dot, name = '']) =>
    dot ? attributes.has(name) : !refusedNames.test(name),
  );
}

/** The values in the braces of a formatted text. A quote is left where it isn't sure which text is code. */
function codeIn(text: string): string {
  const plain = text.replace(/(["'])[^"'{}\\]*\1/g, ' ');
  // Two quotes can begin a longer string. With an open brace, newer versions of Python go on after the quote.
  if (/["']{2}/.test(text) || /[{}]/.test(plain.replace(field, ''))) return '"';
  return ` ${otherText} ${plain.match(field)?.join(' ') ?? ''} `;
}
