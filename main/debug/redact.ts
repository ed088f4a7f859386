// Replaces personal data and credentials in the values of app pages before they are reported.
import { hideTypedPasswords, SECRET_MARKER } from '../logs/typed-passwords.ts';

const MAX_DEPTH = 256;

type Rule = [pattern: RegExp, replace: (match: string, tail: string | undefined) => string];

const always = (marker: string) => () => marker;
/** Where the end of a pattern is optional, a failed match consumes its start: that keeps it linear. */
const ifComplete =
  (marker: string): Rule[1] =>
  (match, tail) =>
    tail ? marker : match;

const strictRules: Rule[] = [
  [/\b\d(?:[ -]?\d){12,18}\b/g, always('[CARD_REDACTED]')],
  [/\b\d{3}[-\s]?\d{2}[-\s]?\d{4}\b/g, always('[SSN_REDACTED]')],
  [/[\w.%+-]+(@[A-Za-z\d.-]+\.[A-Za-z]{2,})?/g, ifComplete('[EMAIL_REDACTED]')],
  [/(?:\+?\d{1,3}[-.\s]?)?\(?\d{3}\)?[-.\s]?\d{3}[-.\s]?\d{4}/g, always('[PHONE_REDACTED]')],
  [
    /(?:password|passwd|secret|token|api[_-]?key|auth)"?\s*[=:]\s*(?:"(?:\\.|[^"\\\n]){0,500}"|(?:Bearer\s+)?\S+)/gi,
    always(SECRET_MARKER),
  ],
  [/Bearer\s+[\w.~+/-]+=*/g, always('Bearer [TOKEN_REDACTED]')],
  [/eyJ[\w-]+(\.[\w-]+\.[\w-]*)?/g, ifComplete('[JWT_REDACTED]')],
  [/\b(?:AKIA|ASIA|AROA)[A-Z\d]{16}\b/g, always('[AWS_KEY_REDACTED]')],
  [/-----BEGIN [A-Z ]+-----[\s\S]*?(?:(-----END [A-Z ]+-----)|$)/g, ifComplete('[PEM_REDACTED]')],
];

/** These also match versions and dates, so they apply only under a field name that suggests them. */
const aggressiveRules: Rule[] = [
  [/\b(?:\d{1,3}\.){3}\d{1,3}\b/g, always('[IP_REDACTED]')],
  [/\b\d{1,2}[/-]\d{1,2}[/-]\d{2,4}\b/g, always('[DATE_REDACTED]')],
  [/\b[A-Z]{1,2}\d{6,9}\b/g, always('[ID_REDACTED]')],
];

const PERSONAL_FIELD = /ip|addr|dob|birth|passport|national_id|ssn_alt|identity|id_number/;
const SECRET_FIELD =
  /passw(?:or)?d|(?:secret|token|apikey)$|(?:^|_)(?:pwd|secret|token|auth|authorization|cookie|api_key|session|bearer|credential|pin)(?:_|$)/;

const normalize = (fieldName: string) =>
  fieldName
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '_');
const isSecretField = (name: string) =>
  SECRET_FIELD.test(normalize(name.replace(/([a-z])([A-Z])/g, '$1_$2')));

export function piiRedact(text: unknown, fieldName = ''): string {
  if (typeof text !== 'string') return '[REDACTED]';
  if (isSecretField(fieldName)) return SECRET_MARKER;
  const isPersonal = PERSONAL_FIELD.test(normalize(fieldName));
  const rules = isPersonal ? [...strictRules, ...aggressiveRules] : strictRules;
  return rules.reduce((result, [pattern, replace]) => result.replace(pattern, replace), text);
}

/** Returns a redacted copy. Texts that hold JSON are redacted by their keys too. */
export function piiRedactValue(value: unknown, fieldName = ''): unknown {
  const visited = new Set<object>();
  const walk = (item: unknown, name: string, depth: number): unknown => {
    if (depth > MAX_DEPTH) return '[DEPTH_REDACTED]';
    if (typeof item === 'string') {
      const parsed = parseContainer(item);
      return parsed ? JSON.stringify(walk(parsed, name, depth + 1)) : piiRedact(item, name);
    }
    if (typeof item !== 'object' || item === null) return item;
    if (visited.has(item)) return '[CIRCULAR_REDACTED]';
    visited.add(item);
    if (Array.isArray(item)) return item.map((element) => walk(element, name, depth + 1));
    return Object.fromEntries(
      Object.entries(item).map(([key, member]) => [key, walk(member, key, depth + 1)]),
    );
  };
  return walk(value, fieldName, 0);
}

const piiRedactObject = <T>(record: T) => piiRedactValue(record) as T;

/** Everything that the debug API reports from an app's page passes through here. */
export const redactPageValue = <T>(appId: string, value: T) =>
  piiRedactObject(hideTypedPasswords(appId, value));

function parseContainer(text: string): object | undefined {
  try {
    return /^\s*[{[]/.test(text) ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
