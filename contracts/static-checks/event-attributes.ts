// Event handler attributes, such as `onclick="save()"`. They see only the page's globals.
import type { AnyNode } from 'acorn';
import globals from 'globals';
import { unescapeHtml } from '../escape-html.ts';
import { TagReader } from '../markup/tags.ts';
import { type LoadedPage, lineOf } from './load-page.ts';
import { listTexts, parseScript, UNKNOWN_PART } from './parse-script.ts';

export interface EventAttribute {
  file: string;
  line: number;
  event: string;
  /** The functions that it calls by name. */
  calls: string[];
}

/** The event handler attributes of the page, and of the markup that its scripts insert. */
export function listEventAttributes({ file, markup, scripts }: LoadedPage): EventAttribute[] {
  const texts = scripts
    .filter(({ isOwn }) => isOwn)
    .flatMap((script) =>
      listTexts(script)
        .filter(({ text }) => text.includes('<') && /\son/.test(text.slice(text.indexOf('<'))))
        // Whole pages are samples or frames with scripts of their own.
        .filter(({ text }) => !/<(?:script|html|body|!doctype)\b/i.test(text))
        .map(({ text, node }) => ({ file: script.file, text, offset: lineOf(script, node) })),
    );
  return [{ file, text: markup, offset: 1 }, ...texts].flatMap(({ text, offset, ...place }) => {
    let line = offset;
    let counted = 0;
    return Array.from(readEventAttributes(text), ({ event, code, position }) => {
      line += text.slice(counted, position).split('\n').length - 1;
      counted = position;
      return { ...place, line, event, calls: listCalls(unescapeHtml(code)) };
    });
  });
}

function* readEventAttributes(text: string) {
  const reader = new TagReader(text);
  for (let tag = reader.next(); tag; tag = reader.next()) {
    const attributes = text.slice(tag.nameEnd, tag.end - 1);
    const pattern = /([^\s"'=/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|\S+))?/g;
    for (const { 1: name = '', 2: double, 3: single, index } of attributes.matchAll(pattern)) {
      const event = name.toLowerCase();
      const code = double ?? single;
      const isHandler = event.startsWith('on') && event in globals.browser;
      if (isHandler && code) yield { event, code, position: tag.nameEnd + index };
    }
  }
}

function listCalls(code: string): string[] {
  const script = parseScript(code, 'script', { allowReturnOutsideFunction: true });
  return (script?.freeReferences ?? [])
    .filter((reference) => {
      const call = script?.parents.get(reference.identifier as AnyNode);
      return call?.type === 'CallExpression' && call.callee === (reference.identifier as AnyNode);
    })
    .map(({ identifier }) => identifier.name)
    .filter((name) => !name.includes(UNKNOWN_PART));
}
