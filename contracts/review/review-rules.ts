// The sixteen review rules: their ids, and what the agent is told about a rule that it kept.

const rules: [id: string, passText?: string][] = [
  ['hardcoded-colors', 'CSS variable usage is correct — no hardcoded colors found'],
  ['left-sidebar', 'No left-side navigation detected — layout structure is correct'],
  ['external-resources', 'Self-contained — no external CDN references found'],
  ['allow-same-origin'],
  ['undeclared-capabilities', 'All capabilities are properly declared in manifest'],
  ['missing-permission-request', 'Permission requests are properly implemented'],
  ['layout-issues', 'Desktop layout is appropriate for 1024×768 viewport'],
  ['dark-theme', 'Dark theme implementation is correct'],
  ['hover-focus-states', 'Hover/focus states are properly implemented'],
  ['size-limit', 'File size is within limits'],
  ['javascript-urls', 'No unsafe javascript: URLs found'],
  ['sandbox-blocked-api', 'No sandbox-blocked APIs found (eval, window.open, navigation)'],
  ['missing-alt', 'Image accessibility is correct — alt attributes present'],
  ['credential-storage', 'Credential storage uses secure methods'],
  ['auth-declaration', 'Auth declarations are properly configured'],
  ['reserved-area', 'Reserved UI areas are not overlapped'],
];

export const REVIEW_RULE_IDS: Readonly<Record<number, string>> = Object.fromEntries(
  rules.map(([id], index) => [index + 1, id]),
);

export const RULE_PASS_TEXTS: Readonly<Record<number, string>> = Object.fromEntries(
  rules.flatMap(([, text], index) => (text ? [[index + 1, text]] : [])),
);

export const SIZE_RULE = 10;
export const MAX_REVIEW_ROUNDS = 3;
export const PIPELINE_SCHEMA_VERSION = '3.1.0';
