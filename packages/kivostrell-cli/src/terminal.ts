const colorCodes = { red: 31, green: 32, yellow: 33, gray: 90 };

export function paint(
  color: keyof typeof colorCodes,
  text: string,
  stream: NodeJS.WriteStream = process.stdout,
): string {
  const hasColor = stream.isTTY && !process.env.NO_COLOR && process.env.TERM !== 'dumb';
  return hasColor ? `\u001b[${colorCodes[color]}m${text}\u001b[39m` : text;
}

/** Also disarms control sequences: the text may come from an app. */
export const toOneLine = (text: string) =>
  text.replace(/\s*[\p{Cc}\u2028\u2029]+\s*/gu, ' ').trim();

export const printLine = (text: string) => void process.stdout.write(`${text}\n`);
