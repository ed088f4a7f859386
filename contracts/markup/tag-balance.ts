import { hasContent, isRawText, TagReader } from './tags.ts';

interface TagBalance {
  balanced: boolean;
  /** Describes the error; empty when balanced. */
  detail: string;
}

/** Checks that every element of an HTML fragment is closed in the right order. */
export function checkTagBalance(fragment: string): TagBalance {
  const open: string[] = [];
  const tags = new TagReader(fragment, { skipsComments: true, ignoresQuotes: true });
  for (let tag = tags.next(); tag; tag = tags.next()) {
    const { name } = tag;
    if (!hasContent(tag)) continue;
    if (!tag.isClosing) {
      open.push(name);
      if (isRawText(name)) tags.skipRawText(name);
      continue;
    }
    const last = open.pop();
    if (last === undefined) {
      return { balanced: false, detail: `unexpected closing tag </${name}> with empty stack` };
    }
    if (last !== name) {
      const detail = `mismatched tags: expected </${last}>, found </${name}>`;
      return { balanced: false, detail };
    }
  }
  if (open.length === 0) return { balanced: true, detail: '' };
  return { balanced: false, detail: `${open.length} unclosed tag(s): ${open.join(', ')}` };
}
