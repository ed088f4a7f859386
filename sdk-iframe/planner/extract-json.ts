import { parseJson } from '../../contracts/markers/grammar.ts';

/** Finds the JSON in a model's answer, which may have a fence or prose around it. */
export function extractJsonObjectFromText(text: string): unknown {
  const value = findJson(text);
  if (value === undefined) throw new Error('planner_json_parse_failed');
  return value;
}

/** Each attempt reads up to the end of the text if its brace is never closed. */
const MAX_ATTEMPTS = 1000;

/** Undefined if there is none. */
export function findJson(text: string): unknown {
  const candidate = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1]?.trim() || text;
  const whole = parseJson(candidate);
  if (whole !== undefined) return whole;
  for (const { index } of candidate.matchAll(/\{/g).take(MAX_ATTEMPTS)) {
    const value = parseJson(balancedSlice(candidate, index));
    if (value !== undefined) return value;
  }
  return undefined;
}

/** From an opening brace to the one that closes it. Empty if none does. */
function balancedSlice(text: string, start: number): string {
  let depth = 0;
  let isInString = false;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (character === '"') isInString = !isInString;
    else if (isInString) at += character === '\\' ? 1 : 0;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return text.slice(start, at + 1);
  }
  return '';
}
