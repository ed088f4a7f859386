// Recognizes Python scripts that only calculate: they reach no file, program or network.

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
    'Decimal quantize Fraction numerator denominator Counter most_common defaultdict'
  ).split(' '),
);
/** What else reaches an attribute by its text, or a file. The rest of Python's own names only calculate. */
const ways =
  /^(_.+|class|match|case|import|from|type|open|exec|eval|compile|getattr|setattr|delattr|vars|globals|locals|input|breakpoint|help|license|credits|copyright|exit|quit)$/;

const module = '(?:math|statistics|datetime|decimal|fractions|collections)';
const alias = '(?: as \\w+)?';
const imports = new RegExp(
  `^[ \\t]*(?:import ${module}${alias}(?:, ${module}${alias})*|from ${module} import ([\\w, ]+))[ \\t]*$`,
  'gm',
);
const commentOrString =
  /#[^\n\r]*|(?<!\w)(\w*)(?:("""|''')((?:\\[\s\S]|(?!\2)[^\\])*)\2|(["'])((?:\\[\s\S]|(?!\4)[^\\\n\r])*)\4)/g;
const field = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)?\}/g;
const names = /(\.[\s\\]*)?(?<![\p{L}\p{M}\p{N}_])([\p{L}_][\p{L}\p{M}\p{N}_]*)/gu;

export function onlyCalculates(script: string): boolean {
  // In another encoding, a comment can be code.
  if (/coding[:=]/.test(script)) return false;
  const code = script
    .replace(commentOrString, (_, prefix = '', _1, long, _2, short) =>
      /[ft]/i.test(prefix) ? codeIn(long ?? short) : `${prefix} `,
    )
    // Python takes names in any form of their letters.
    .normalize('NFKC')
    .replace(imports, (_, imported: string = '') => imported.replace(/\w+/g, '.$&'));
  if (/["']/.test(code)) return false;
  return [...code.matchAll(names)].every(([, dot, name = '']) =>
    dot ? attributes.has(name) : !ways.test(name),
  );
}

/** The values in the braces of a formatted text. A quote is left where it isn't sure which text is code. */
function codeIn(text: string): string {
  const plain = text.replace(/(["'])[^"'{}\\]*\1/g, ' ');
  // Two quotes can begin a longer string. With an open brace, newer versions of Python go on after the quote.
  if (/["']{2}/.test(text) || /[{}]/.test(plain.replace(field, ''))) return '"';
  return ` ${plain.match(field)?.join(' ') ?? ''} `;
}
