import { Parser } from 'htmlparser2';

export type Attributes = Record<string, string>;

interface Handler {
  /** Leaves out an element with all that it contains. */
  skips?(tag: string, attributes: Attributes): boolean;
  open?(tag: string, attributes: Attributes): void;
  text?(text: string): void;
  close?(tag: string): void;
}

/** Reports tags without their namespace prefix. Entities that a file declares are not expanded. */
export function parseXml(xml: string, { skips, open, text, close }: Handler): void {
  const withoutPrefix = (name: string) => name.slice(name.indexOf(':') + 1);
  let skippedDepth = 0;
  const parser = new Parser(
    {
      onopentag(name, attributes) {
        const tag = withoutPrefix(name);
        if (skippedDepth > 0 || skips?.(tag, attributes)) skippedDepth++;
        else open?.(tag, attributes);
      },
      ontext(piece) {
        if (skippedDepth === 0) text?.(piece);
      },
      onclosetag(name) {
        if (skippedDepth > 0) skippedDepth--;
        else close?.(withoutPrefix(name));
      },
    },
    { xmlMode: true },
  );
  parser.end(xml);
}
