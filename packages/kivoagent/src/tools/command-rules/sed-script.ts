// Understands the scripts of `sed` that only print, delete and replace text. Others can write files and run programs.

// A delimiter in brackets ends the pattern in some versions of sed, and not in others.
const brackets = String.raw`\[\^?\]?(?:\[:\w+:\]|(?!\k<end>)[^\][\\\n])*\]`;
const pattern = String.raw`(?:\\.|${brackets}|(?!\k<end>)[^\\[\n])*`;
const line = String.raw`(?:\d+|\$|\/(?:\\.|${brackets.replace(String.raw`\k<end>`, '/')}|[^\\/[\n])*\/I?)`;
const substitution = String.raw`s(?<end>[/|#,@~%!])${pattern}\k<end>(?<inserted>(?:\\.|(?!\k<end>)[^\\\n])*)\k<end>[gpIi\d]*`;
const command = new RegExp(
  String.raw`\s*(?:${line}(?:,${line})?\s*!?\s*)?(?:[pdDPNnGq=]|${substitution})\s*(?:[;\n]|$)`,
  'y',
);

export interface SedScript {
  files: string[];
  /** What it puts in the place of other text. */
  inserted: string;
}

/** Undefined if it may do more. */
export function readSedScript(args: readonly string[]): SedScript | undefined {
  const scripts: string[] = [];
  const operands: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? '';
    if (/^-[nErz]*e$/.test(arg)) scripts.push(args[++at] ?? '');
    else if (!arg.startsWith('-')) operands.push(arg);
    else if (!/^-[nErz]+$/.test(arg)) return undefined;
  }
  const [script = '', ...others] = operands;
  const files = scripts.length > 0 ? operands : others;
  if (scripts.length === 0) scripts.push(script);
  const inserted: string[] = [];
  for (const text of scripts) {
    for (command.lastIndex = 0; command.lastIndex < text.length || !text; ) {
      const found = command.exec(text);
      if (!found) return undefined;
      inserted.push(found.groups?.inserted ?? '');
    }
  }
  return { files, inserted: inserted.join('') };
}
