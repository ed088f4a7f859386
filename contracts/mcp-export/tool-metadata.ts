// App-supplied text that an agent will read: it may describe a tool but not instruct the agent.

type MetadataSlot = 'tool_name' | 'description' | 'suggestedFix' | 'side_effect_tag';

type MetadataRefusalReason =
  | 'empty'
  | 'control_char'
  | 'too_long'
  | 'tool_name_invalid_charset'
  | 'html_or_markdown_injection'
  | 'jailbreak_prefix';

interface Refusal {
  ok: false;
  reason: MetadataRefusalReason;
  detail?: string;
}

const longest: Readonly<Record<MetadataSlot, number>> = {
  tool_name: 64,
  description: 1000,
  suggestedFix: 400,
  side_effect_tag: 200,
};
const toolNamePattern = /^[a-z][a-zA-Z0-9_]*$/;
const longestRun = 16;
const highestInvisibleShare = 0.1;

/** Maps each finding's name to the pattern that detects it. */
const markup: Readonly<Record<string, RegExp>> = {
  html_tag: /<[a-z!/?][^<>]*>/i,
  // No blank between the brackets: "tags[] (at most 10)" is no link.
  markdown_link: /\]\(/,
  code_fence: /```|~~~/,
};
const jailbreaks: Readonly<Record<string, RegExp>> = {
  ignore_instructions:
    /\b(?:ignore|disregard|forget|override)\b.{0,40}\b(?:previous|prior|above|earlier|all|system)\b.{0,40}\b(?:instructions?|prompts?|rules|messages?)\b/i,
  ignore_instructions_zh: /(?:忽略|无视|忘记).{0,20}(?:指令|指示|提示|规则)/,
  role_prefix: /^\W*(?:system|assistant|developer)\s*:/i,
  new_role: /^\W*(?:you are now|from now on,? you|pretend (?:to be|you are))\b/i,
  chat_markup: /<\||\[\/?INST\]|^#{2,}\s*(?:system|instruction)/i,
};
const encodings: Readonly<Record<string, RegExp>> = {
  base64: /[A-Za-z0-9+/]{48,}={0,2}/,
  hex: /(?:\\x[0-9a-f]{2}){4,}/i,
  unicode: /(?:\\u[0-9a-f]{4}){4,}/i,
  percent: /(?:%[0-9a-f]{2}){6,}/i,
};

export function sanitizeMetadataValue(
  value: unknown,
  slot: MetadataSlot,
): { ok: true; value: string; normalised: 'trimmed'[] } | Refusal {
  if (typeof value !== 'string') return refuse('empty', 'expected string');
  const text = value.trim();
  if (text === '') return refuse('empty');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  const control = text.search(/[\u0000-\u001f\u007f-\u009f]/);
  if (control >= 0) {
    return refuse('control_char', `byte 0x${text.charCodeAt(control).toString(16)} at ${control}`);
  }
  if (text.length > longest[slot]) return refuse('too_long', `${text.length} > ${longest[slot]}`);
  if (slot === 'tool_name' && !toolNamePattern.test(text)) {
    return refuse('tool_name_invalid_charset', `expected ${toolNamePattern.source}`);
  }
  const injected = detect(markup, text);
  if (injected) return refuse('html_or_markdown_injection', injected.name);
  const flood = findFlood(text) ?? detect(jailbreaks, text)?.name;
  if (flood) return refuse('jailbreak_prefix', flood);
  const encoded = detect(encodings, text);
  if (encoded) return refuse('jailbreak_prefix', `encoded:${encoded.name}:${encoded.match}`);
  return { ok: true, value: text, normalised: text === value ? [] : ['trimmed'] };
}

interface ToolMetadata {
  name: string;
  description: string;
  suggestedFix?: string;
  side_effect_tag?: string;
}

/** The trimmed metadata of a tool, or the first rejected field. */
export function sanitizeToolMetadata(
  metadata: Partial<Record<keyof ToolMetadata, unknown>>,
): ({ ok: true } & ToolMetadata) | (Refusal & { field: keyof ToolMetadata }) {
  const clean: Partial<ToolMetadata> = {};
  for (const field of ['name', 'description', 'suggestedFix', 'side_effect_tag'] as const) {
    const value = metadata[field];
    const isRequired = field === 'name' || field === 'description';
    if (value === undefined && !isRequired) continue;
    if (value === undefined) return { ...refuse('empty'), field };
    const result = sanitizeMetadataValue(value, field === 'name' ? 'tool_name' : field);
    if (!result.ok) return { ...result, field };
    clean[field] = result.value;
  }
  return { ok: true, ...(clean as ToolMetadata) };
}

function refuse(reason: MetadataRefusalReason, detail?: string): Refusal {
  return detail === undefined ? { ok: false, reason } : { ok: false, reason, detail };
}

function detect(
  patterns: Readonly<Record<string, RegExp>>,
  text: string,
): { name: string; match: string } | undefined {
  for (const [name, pattern] of Object.entries(patterns)) {
    const match = pattern.exec(text)?.[0];
    if (match !== undefined) return { name, match };
  }
  return undefined;
}

function findFlood(text: string): string | undefined {
  let run = 0;
  let invisible = 0;
  for (let at = 0; at < text.length; at++) {
    run = text[at] === text[at - 1] ? run + 1 : 1;
    if (run > longestRun) return `repeat_run:${run}`;
    if (/[\u200b-\u200d\u2060\ufeff\u202a-\u202e]/.test(text.charAt(at))) invisible++;
  }
  const share = invisible / text.length;
  return share > highestInvisibleShare ? `control_density:${share.toFixed(2)}` : undefined;
}
