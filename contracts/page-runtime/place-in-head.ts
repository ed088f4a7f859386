/**
 * Inserts the host's elements before all of the page's own content, however the page is structured.
 */
export function placeInHead(html: string, elements: string): string {
  const head = html.indexOf('<head>');
  if (head >= 0) return insertAt(html, head + '<head>'.length, elements);
  const root = html.search(/<html[\s>]/i);
  const rootEnd = root < 0 ? -1 : html.indexOf('>', root);
  if (rootEnd >= 0) return insertAt(html, rootEnd + 1, `<head>${elements}</head>`);
  return `<!DOCTYPE html><html lang="en"><head>${elements}</head><body>${html}</body></html>`;
}

function insertAt(text: string, position: number, added: string): string {
  return text.slice(0, position) + added + text.slice(position);
}
