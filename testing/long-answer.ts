/** An answer as models write them: headings, prose, lists, code, tables, links. */
export function longAnswer(length: number): string {
  let answer = '';
  for (let part = 1; answer.length < length; part++) {
    answer += `## Part ${part}: what changes

The page **loads in ${part} ms**, and most of that time goes into [fonts](https://example.com/${part}). The rest is spent on \`layout\`, which nobody sees, and on pictures that come too early for *anyone* to look at them.

- Load the fonts of part ${part} later
- Keep the first picture small, so that it is there before the text
- Ask the server once, not ${part} times

\`\`\`ts
// Merges two lists without doubles.
export function merge${part}(one: string[], other: string[]): string[] {
  const seen = new Set(one);
  return [...one, ...other.filter((item) => !seen.has(item))];
}
\`\`\`

| Step | Before | After |
|---|---|---|
| Fonts | ${part * 2} ms | ${part} ms |
| Script | ${part * 3} ms | ${part} ms |

`;
  }
  return answer.slice(0, length);
}
