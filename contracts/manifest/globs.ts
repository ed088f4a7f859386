// Matches the glob patterns of manifests in linear time: an app may be shared, and Node's own matcher
// takes minutes for some patterns.

/** For each brace list, all its members multiply. */
export const MAX_ALTERNATIVES = 64;

/** `*` and `?` stay within a folder, `**` spans any number, and `{a,b}` means either. */
export function matchesGlob(path: string, glob: string): boolean {
  const names = path.split('/');
  return expandBraces(glob)?.some((one) => matchNames(names, one.split('/'))) ?? false;
}

/** Undefined if there are too many. A brace without a comma stands for itself. */
export function expandBraces(glob: string): string[] | undefined {
  let done = [''];
  const add = (endings: readonly string[]) => {
    if (done.length * endings.length > MAX_ALTERNATIVES) return false;
    done = done.flatMap((start) => endings.map((end) => start + end));
    return true;
  };
  for (let at = 0; at < glob.length; ) {
    const end = glob[at] === '{' ? findClosingBrace(glob, at) : -1;
    const members = splitAtCommas(glob.slice(at + 1, Math.max(end, at + 1)));
    if (members.length < 2) {
      add([glob[at] ?? '']);
      at++;
      continue;
    }
    if (members.length > MAX_ALTERNATIVES) return undefined;
    const expanded = members.map(expandBraces);
    if (!expanded.every((one) => one !== undefined) || !add(expanded.flat())) return undefined;
    at = end + 1;
  }
  return done;
}

function findClosingBrace(glob: string, start: number): number {
  let depth = 0;
  for (let at = start; at < glob.length; at++) {
    if (glob[at] === '{') depth++;
    if (glob[at] === '}' && --depth === 0) return at;
  }
  return -1;
}

function splitAtCommas(text: string): string[] {
  const parts = [''];
  let depth = 0;
  for (const char of text) {
    if (char === '{') depth++;
    if (char === '}') depth--;
    if (char === ',' && depth === 0) parts.push('');
    else parts[parts.length - 1] += char;
  }
  return parts;
}

const matchNames = (names: readonly string[], patterns: readonly string[]) =>
  matchItems(names, patterns, '**', matchName);

/** A hidden file needs a pattern that names its dot. */
const matchName = (name: string, pattern: string) =>
  (!name.startsWith('.') || pattern.startsWith('.')) &&
  matchItems([...name], [...pattern], '*', (char, one) => one === '?' || one === char);

/** Greedy: of several wildcards, only the last one ever has to take in more. */
function matchItems(
  items: readonly string[],
  patterns: readonly string[],
  wildcard: string,
  matches: (item: string, pattern: string) => boolean,
): boolean {
  let [item, pattern, retryItem, retryPattern] = [0, 0, 0, -1];
  while (item < items.length) {
    const one = patterns[pattern];
    if (one === wildcard) {
      retryItem = item;
      retryPattern = ++pattern;
    } else if (one !== undefined && matches(items[item] ?? '', one)) {
      item++;
      pattern++;
    } else if (retryPattern >= 0 && !(wildcard === '**' && items[retryItem]?.startsWith('.'))) {
      item = ++retryItem;
      pattern = retryPattern;
    } else return false;
  }
  // "a*" means "a" as well, but "a/**" only what is in the folder.
  return patterns.slice(pattern).every((one) => one === '*' && wildcard === '*');
}
