// Recognizes Python scripts that only calculate, read files or make an Excel or Word document: they reach no program
// or network.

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
/** For openpyxl and python-docx. None of them leads from there to a file, a program or an address. */
const documentAttributes = new Set([
  ...attributes,
  ...(
    'Workbook active create_sheet sheetnames worksheets title cell value row column columns rows font fill border ' +
    'alignment number_format column_dimensions row_dimensions width height freeze_panes auto_filter ref merge_cells ' +
    'max_row max_column iter_rows iter_cols column_letter Font PatternFill Alignment Border Side get_column_letter ' +
    'BarChart LineChart PieChart Reference add_data set_categories add_chart style x_axis y_axis ' +
    'add_heading add_paragraph add_run add_table add_row add_column add_page_break cells text bold italic underline ' +
    'size name color rgb paragraphs runs styles paragraph_format space_before space_after line_spacing left_indent ' +
    'sections top_margin bottom_margin left_margin right_margin Pt Cm Mm Inches RGBColor ' +
    'WD_ALIGN_PARAGRAPH CENTER RIGHT LEFT JUSTIFY'
  ).split(' '),
]);
/** What else reaches an attribute by its text, or a file. The rest of Python's own names only calculate. */
const refusedNames =
  /^(_.+|class|match|case|import|from|type|os|glob|load_workbook|Document|open|exec|eval|compile|getattr|setattr|delattr|vars|globals|locals|input|breakpoint|help|license|credits|copyright|exit|quit)$/;

const calculating = 'math|statistics|datetime|decimal|fractions|collections|csv|json';
const importsOf = (modules: string) => {
  const module = `(?:${modules})(?: as \\w+)?`;
  return new RegExp(
    `^[ \\t]*(?:import ${module}(?:, ${module})*|from (?:${modules}) import ([\\w, ]+))[ \\t]*$`,
    'gm',
  );
};
const imports = importsOf(calculating);
const documentImports = importsOf(
  String.raw`${calculating}|openpyxl(?:\.(?:styles|utils|chart))?|docx(?:\.shared|\.enum\.text)?`,
);
const commentOrString =
  /#[^\n\r]*|(?<!\w)(\w*)(?:("""|''')((?:\\[\s\S]|(?!\2)[^\\])*)\2|(["'])((?:\\[\s\S]|(?!\4)[^\\\n\r])*)\4)/g;
const field = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)?\}/g;
const names = /(\.[\s\\]*)?(?<![\p{L}\p{M}\p{N}_])([\p{L}_][\p{L}\p{M}\p{N}_]*)/gu;

/** For texts such as "r", for the names of documents, and for all other texts. Python has no such signs. */
const readingMode = '§';
const documentName = '¤';
const otherText = '¶';
const argument = String.raw`(?:[^(),*=]|\((?:[^()*]|\([^()*]*\))*\))+`;
const option = String.raw`,\s*(?:(?:mode\s*=\s*)?${readingMode}|(?:encoding|newline|errors)\s*=[^(),*]*)`;
const openToRead = new RegExp(String.raw`\bopen\s*(\(${argument}(?:${option})*\s*\))`, 'g');
/** Where they are called, or sort files: to assign another function would lead Python's own code to any file. */
const fileFunction =
  /\b(os\.path\.(?:expanduser|join|basename|dirname|splitext|exists|getsize|getmtime)|os\.listdir|glob\.glob)(?=\(|(?<=\bkey=\1)(, reverse=\w+)?\))/g;
/** Modules for these may have no other name: elsewhere, `os` itself is refused. */
const plainImport = /(?<=^[ \t]*import )\w+(, \w+)*(?=[ \t]*$)/gm;
const withoutFileModules = (modules: string) =>
  modules
    .split(', ')
    .filter((module) => !/^(os|glob)$/.test(module))
    .join(', ') || 'math';

/** In the folder in which it runs. */
const openDocument = String.raw`\b(openpyxl\.load_workbook|docx\.Document|load_workbook|Document)\s*`;
const documentFile = new RegExp(
  String.raw`\.save\s*\(\s*${documentName}\s*\)|${openDocument}\(\s*${documentName}?\s*\)`,
  'g',
);
const openAnyDocument = new RegExp(String.raw`${openDocument}(?=\()`, 'g');
const importOfOpener = /(?<=^from (openpyxl|docx) import .*)\b(load_workbook|Document)\b(?! +as)/gm;

/** It may read any files. */
export const onlyMakesDocuments = (script: string): boolean =>
  isHarmless(
    withoutReading(
      codeOf(script).replace(importOfOpener, 'Workbook').replace(documentFile, ' known '),
    ),
    documentImports,
    documentAttributes,
  );

export const onlyCalculates = (script: string): boolean => isHarmless(codeOf(script));

export const onlyReadsFiles = (script: string): boolean =>
  isHarmless(withoutReading(codeOf(script)));

/** On Windows, the name of a file can be the address of a server. */
const withoutReading = (code: string): string =>
  process.platform === 'win32'
    ? code
    : code
        .replace(plainImport, withoutFileModules)
        .replace(fileFunction, 'known')
        .replace(openAnyDocument, 'known')
        .replace(openToRead, 'known$1');

/** Without comments and texts. A quote is left where something else than a text may be in it. */
function codeOf(script: string): string {
  // In another encoding, a comment can be code. Older versions of Python end a line at a null character.
  if (/\0|^[ \t\f]*#[^\n\r]*coding[:=]/m.test(script)) return '"';
  return (
    script
      .replace(commentOrString, (found: string, prefix = '', _1, long, _2, short) => {
        if (found.startsWith('#')) return '';
        const text: string = long ?? short ?? '';
        if (/[ft]/i.test(prefix)) return codeIn(text);
        if (!prefix && /^[\p{L}\p{N}][\p{L}\p{M}\p{N}_ -]*\.(xlsx|docx)$/u.test(text))
          return ` ${documentName} `;
        return `${prefix} ${/^r[bt]?$/.test(text) ? readingMode : otherText} `;
      })
      // Python takes names in any form of their letters.
      .normalize('NFKC')
  );
}

function isHarmless(stripped: string, known = imports, allowed = attributes): boolean {
  const code = stripped.replace(known, (_, imported: string = '') =>
    imported.replace(/ as \w+/g, '').replace(/\w+/g, '.$&'),
  );
  if (/["']/.test(code)) return false;
  return [...code.matchAll(names)].every(([, dot, name = '']) =>
    dot ? allowed.has(name) : !refusedNames.test(name),
  );
}

/** The values in the braces of a formatted text. A quote is left where it isn't sure which text is code. */
function codeIn(text: string): string {
  const plain = text.replace(/(["'])[^"'{}\\]*\1/g, ' ');
  // Two quotes can begin a longer string. With an open brace, newer versions of Python go on after the quote.
  if (/["']{2}/.test(text) || /[{}]/.test(plain.replace(field, ''))) return '"';
  return ` ${otherText} ${plain.match(field)?.join(' ') ?? ''} `;
}
