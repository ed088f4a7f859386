// Copies a selection in the chat without the theme's styles. With them, a letter got the white text
// and the black background of a dark theme.
import type { ClipboardEvent } from 'react';

const meaningful = ['href', 'src', 'alt', 'start', 'colspan'];

export function copySelection(event: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  const list = event.currentTarget;
  if (!list.contains(range.commonAncestorContainer)) return;
  const copy = document.createElement('div');
  copy.append(withSurroundings(range, list));
  for (const control of copy.querySelectorAll('button, svg, .sr-only')) control.remove();
  for (const element of copy.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) {
      if (!meaningful.includes(name)) element.removeAttribute(name);
    }
  }
  keepLineBreaks(copy);
  event.clipboardData.setData('text/plain', selection.toString());
  event.clipboardData.setData('text/html', copy.innerHTML);
  event.preventDefault();
}

/** Cells are lost without their table, and items without their list. */
function withSurroundings(range: Range, list: Element): Node {
  let content: Node = range.cloneContents();
  for (let at: Node | null = range.commonAncestorContainer; at && at !== list; at = at.parentNode) {
    if (!(at instanceof Element) || /^(div|h\d)$/.test(at.localName)) continue;
    const parent = at.cloneNode();
    parent.appendChild(content);
    content = parent;
  }
  return content;
}

/** The chat shows those in the text, other programs only in code. */
function keepLineBreaks(copy: Element): void {
  const walker = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts) {
    if (text.parentElement?.closest('pre') || !text.data.includes('\n')) continue;
    const lines = text.data.split('\n');
    text.replaceWith(
      ...lines.flatMap((line, at) => (at ? [document.createElement('br'), line] : line)),
    );
  }
}
