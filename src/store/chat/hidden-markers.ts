// Removes machine markers from text. Each rule scans the text once, so that thousands of
// unterminated markers can't freeze the page.

export interface MarkerRule {
  open: RegExp;
  /** The first occurrence after the opening ends the marker. */
  close: string;
  /** An extra check on that end. When it fails, the marker stays as text. */
  isEnd?: (text: string, closeStart: number) => boolean;
  newlineAfter?: boolean;
}

const systemBlock: MarkerRule = {
  open: /<!--KIVOSTRELL_SYSTEM-->/g,
  close: '<!--/KIVOSTRELL_SYSTEM-->',
  newlineAfter: true,
};
const requestOrContext: MarkerRule = {
  open: /<!--KIVOSTRELL_(?:REQUEST|CONTEXT):/g,
  close: '>',
  isEnd: (text, closeStart) => text.startsWith('--', closeStart - 2),
  newlineAfter: true,
};
const agentMarker =
  /<!--KIVO_(?:APP_READY|STEP|TASK_ACK|FEEDBACK|APP_PUSH|STATUS|PROBE|PLATFORM_REPORT):/g;

const streamedRules: MarkerRule[] = [
  systemBlock,
  requestOrContext,
  { open: agentMarker, close: '-->' },
  { open: /<!--(?:DRIFT_SUGGESTION|SESSION_DIVIDER)(?:_B64)?:/g, close: '-->' },
];
const storedRules: MarkerRule[] = [
  systemBlock,
  requestOrContext,
  { open: agentMarker, close: '--', isEnd: (text, closeStart) => text[closeStart + 2] === '>' },
  { open: /<!--KIVO_ACTION_RESPONSE:/g, close: '-->' },
];

/** For streamed text. */
export const stripInlineMarkers = (text: string) => streamedRules.reduce(removeMarkers, text);
/** For a session's stored text. */
export const stripStreamingMarkers = (text: string) => storedRules.reduce(removeMarkers, text);

/**
 * A message that begins with a marker is taken for a card, as is a file marker at its end, and cards
 * can act. Only the shell may write them, so the model's text gets an invisible character there.
 */
export const asProse = (text: string) =>
  text
    .replace(/^(?=\s*<!--)/, '\u2060')
    .replaceAll('<!--KIVOAGENT_FILE:', '<!--\u2060KIVOAGENT_FILE:');
export const withoutProseMark = (text: string) => text.replace(/^\u2060/, '');

export function removeMarkers(
  text: string,
  { open, close, isEnd, newlineAfter }: MarkerRule,
): string {
  let rest = '';
  let kept = 0;
  let closeStart = 0;
  for (const match of text.matchAll(open)) {
    const payload = match.index + match[0].length;
    if (match.index < kept) continue;
    if (closeStart < payload) closeStart = text.indexOf(close, payload);
    if (closeStart < 0) break;
    if (isEnd && !isEnd(text, closeStart)) continue;
    rest += text.slice(kept, match.index);
    kept = text.indexOf('>', closeStart) + 1;
    if (newlineAfter && text[kept] === '\n') kept++;
  }
  return rest + text.slice(kept);
}

/**
 * Removes prompts to reply "continue", which the UI replaces with a button. One expression for all of
 * it would take cubic time on a line that repeats its parts.
 */
export const removeContinuePrompts = (text: string): string =>
  text.includes('方案如上') ? text.replace(/.+/g, removeContinuePrompt) : text;

function removeContinuePrompt(line: string): string {
  const start = line.search(/方案如上[，,]/);
  if (start < 0) return line;
  const lastStop = Math.max(line.lastIndexOf('。'), line.lastIndexOf('.'));
  const before = line.slice(0, Math.max(0, lastStop));
  const reply = Math.max(before.lastIndexOf('回复「继续」'), before.lastIndexOf('输入「继续」'));
  if (reply < start + 5) return line;
  const rest = line.slice(reply + 6);
  return line.slice(0, start) + rest.slice(rest.search(/[。.]/) + 1);
}
