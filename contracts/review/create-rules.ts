// The rules given to every agent that creates an app, in the forms that its prompts need.

export interface CreateRule {
  id: string;
  title: string;
  must: readonly string[];
  never: readonly string[];
  severity: 'error';
}

export const CREATE_RULES: readonly CreateRule[] = [
  {
    id: 'CR1',
    title: 'Self-Contained (local multi-file OK, no remote code)',
    must: [
      'Keep the whole app inside its package, at most 500 MB in total. Styles and scripts may be inline in `index.html` or in local sibling files referenced by relative paths (such as `./app.css`, `./app.js`), which the app-content handler `kivostrell://` serves. Load no script, stylesheet or style import from a remote address (`https://`, `http://` or a protocol-relative `//host`). Local relative references and remote images, audio, video and fonts are allowed',
    ],
    never: [],
    severity: 'error',
  },
  {
    id: 'CR2',
    title: 'File-Based Delivery',
    must: [
      'Save the whole app to the prepared workspace files `apps/{appId}/manifest.json` (schema_version 2, declaring every capability the app uses), `apps/{appId}/index.html`, `apps/{appId}/handlers.json` and `apps/{appId}/icons/icon.svg`; write no `kivo.json`, `setup.json`, `dna.json` or `session.json`',
      'Then announce it with `<!--KIVO_APP_READY:{"appId":"...","op":"...","contentHash":"...","files":["manifest.json","index.html","handlers.json","icons/icon.svg"]}-->`',
    ],
    never: [
      'embedding the whole app package as JSON in the chat',
      'skipping the KIVO_APP_READY notification',
    ],
    severity: 'error',
  },
  {
    id: 'CR3',
    title: 'icon_svg Format',
    must: [
      'Write inner SVG elements only (path, circle, rect) with a white glyph (fill or stroke "#FFFFFF"), no outer svg tag and no coloured background',
    ],
    never: [],
    severity: 'error',
  },
  {
    id: 'CR4',
    title: 'User Language',
    must: [
      "Write all user-visible text in the language of the user's request in this run; never infer it from the system or UI locale or from `kivostrell.getContext().locale`",
    ],
    never: [],
    severity: 'error',
  },
  {
    id: 'CR5',
    title: 'No Sandbox Violations',
    must: [
      'No `eval()` or `new Function()`',
      'No top-level navigation',
      'No `window.open()`',
      'With the QV Runtime, do not redeclare `state`: the shell injects it, and `initState()` sets its defaults',
    ],
    never: [],
    severity: 'error',
  },
  {
    id: 'CR6',
    title: 'Pre-Flight Check',
    must: ['Verify CR1–CR5 before output; fix all failures before responding'],
    never: [],
    severity: 'error',
  },
];

type CreateRulesForm = 'memory' | 'prompt' | 'checklist' | 'reminder';

export function renderCreateRules(rules: readonly CreateRule[], form: CreateRulesForm): string {
  switch (form) {
    case 'memory':
      return rules
        .flatMap((rule) => [
          `### ${rule.id}. ${rule.title}`,
          ...rule.must.map((text) => `- MUST: ${text}`),
          ...rule.never.map((text) => `- NEVER: ${text}`),
          '',
        ])
        .join('\n');
    case 'prompt':
      return ['## Functional Rules (violation = sandbox failure)', ...rules.map(toPromptLine)].join(
        '\n',
      );
    case 'checklist':
      return [
        '## Self-Check (before delivery)',
        ...rules.flatMap((rule) => rule.must.map((text) => `☐ ${rule.id}: ${text}`)),
      ].join('\n');
    case 'reminder':
      return rules.map((rule) => `${rule.id}: ${rule.must.join('; ')}`).join(' | ');
  }
}

function toPromptLine(rule: CreateRule): string {
  const never = rule.never[0] === undefined ? '' : `NO ${rule.never[0]}.`;
  return `- **${rule.id} ${rule.title}:** ${rule.must.join('; ')}. ${never}`;
}
