// Maps the language names in code fences to highlighter ids and display labels.
const aliases: Record<string, string> = {
  js: 'javascript',
  ts: 'typescript',
  tsx: 'tsx',
  jsx: 'jsx',
  py: 'python',
  rb: 'ruby',
  sh: 'bash',
  shell: 'bash',
  zsh: 'bash',
  yml: 'yaml',
  md: 'markdown',
  rs: 'rust',
  kt: 'kotlin',
  objc: 'objectivec',
  'c++': 'cpp',
};

const labels: Record<string, string> = {
  javascript: 'JavaScript',
  typescript: 'TypeScript',
  tsx: 'TSX',
  jsx: 'JSX',
  python: 'Python',
  bash: 'Bash',
  json: 'JSON',
  html: 'HTML',
  css: 'CSS',
  yaml: 'YAML',
  markdown: 'Markdown',
  rust: 'Rust',
  swift: 'Swift',
  kotlin: 'Kotlin',
  java: 'Java',
  cpp: 'C++',
  c: 'C',
  ruby: 'Ruby',
  sql: 'SQL',
  graphql: 'GraphQL',
  toml: 'TOML',
  xml: 'XML',
  diff: 'Diff',
  go: 'Go',
};

function normalizeLang(name: string): string {
  const lower = name.toLowerCase();
  return Object.hasOwn(aliases, lower) ? (aliases[lower] ?? lower) : lower;
}

export const displayLang = (language: string) =>
  Object.hasOwn(labels, language) ? labels[language] : language;

/** The language in a fence's info string: `c++` counts as `c`, `ts title="x"` as `ts`. */
export const fenceLanguage = (info: string) => /^\w+/.exec(info)?.[0] ?? '';

/** If no language is given, a first line that is just a known language name supplies it. */
export function extractLangAndCode(
  code: string,
  language?: string,
): { language: string; code: string } {
  if (language) return { language: normalizeLang(language), code };
  const lineEnd = code.indexOf('\n');
  const named = lineEnd < 0 ? '' : normalizeLang(code.slice(0, lineEnd).trim());
  const isKnown = Object.hasOwn(labels, named) || Object.values(aliases).includes(named);
  return isKnown ? { language: named, code: code.slice(lineEnd + 1) } : { language: '', code };
}
