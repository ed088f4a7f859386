/** The platform refuses a request of about 30 KB. */
const MAX_POST_BYTES = 27_000;

/** A post's text is JSON inside JSON, so its quotes and line breaks are escaped twice. */
const requestBytesOf = (text: string) => Buffer.byteLength(JSON.stringify(JSON.stringify(text)));

/** Cuts markdown into texts that each fit into a post, at line ends where possible. */
export function splitIntoPosts(markdown: string): string[] {
  const posts: string[] = [];
  let rest = markdown;
  while (rest.length > MAX_POST_BYTES || requestBytesOf(rest) > MAX_POST_BYTES) {
    const end = findCut(rest);
    const post = rest.slice(0, end);
    rest = rest.slice(end).replace(/^\n/, '');
    // A code block that is cut in two is closed here and opened again in the next post.
    const fences = post.match(/^```[\w+-]{0,20}/gm) ?? [];
    const isInCode = fences.length % 2 === 1;
    posts.push(isInCode ? `${post}\n\`\`\`` : post);
    if (isInCode) rest = `${fences.at(-1)}\n${rest}`;
  }
  return rest.trim() ? [...posts, rest] : posts;
}

function findCut(text: string): number {
  let end = Math.min(text.length, MAX_POST_BYTES);
  while (requestBytesOf(text.slice(0, end)) > MAX_POST_BYTES) end = Math.floor(end * 0.9);
  const lineEnd = text.lastIndexOf('\n', end);
  if (lineEnd > end / 2) return lineEnd;
  const splitsCharacter = (text.codePointAt(end - 1) ?? 0) > 0xffff;
  return splitsCharacter ? end - 1 : end;
}
