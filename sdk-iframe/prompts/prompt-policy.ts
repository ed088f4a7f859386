// The delivery gates decide when a run is complete, so no prompt may tell the agent to cut its
// work short.
const PROMPT_POLICY_RULES = [
  {
    code: 'BQ_PROMPT_TOOL_COUNT_SUPPRESSION',
    pattern: /\bat most\s+\d+\s+tools?\b/i,
    message: 'Do not cap app authoring by tool count; quality gates decide completion.',
  },
  {
    code: 'BQ_PROMPT_THINKING_SUPPRESSION',
    pattern: /do not keep (?:thinking|reading|listing)/i,
    message: 'Do not suppress focused reasoning, source discovery, or API verification.',
  },
  {
    code: 'BQ_PROMPT_ONE_TURN_SUPPRESSION',
    pattern: /\bONE\s+个\s+turn\b|\bone-turn\b/i,
    message: 'Do not frame delivery as a one-turn shortcut; require gate completion instead.',
  },
  {
    code: 'BQ_PROMPT_DOC_SUPPRESSION',
    pattern: /Do not run `skill`, `rules`, repository AGENTS instructions/i,
    message: 'Do not block focused KivoStrell app-authoring docs/API contract reads.',
  },
  {
    code: 'BQ_PROMPT_EXPLANATION_SUPPRESSION',
    pattern: /Do not explain routine technical implementation details/i,
    message: 'Do not suppress useful technical progress when it helps repair or verification.',
  },
];

export function auditKivoStrellPromptPolicy(prompt: string) {
  const violations = PROMPT_POLICY_RULES.filter(({ pattern }) => pattern.test(prompt)).map(
    ({ code, message, pattern }) => ({ code, message, pattern: pattern.source }),
  );
  return { ok: violations.length === 0, policyVersion: 'prompt-policy.v1', violations };
}
