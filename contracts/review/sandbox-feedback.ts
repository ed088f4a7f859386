// What the agent is told after the static scan of an app that it delivered.
import { commentSafeJson } from '../markers/grammar.ts';
import {
  formatViolationLines,
  formatViolationSummary,
  type Violation,
} from '../static-checks/scan-violations.ts';

const ALLOWED_APIS =
  'Note: standard browser APIs (localStorage, fetch, WebSocket, indexedDB, alert, confirm, prompt) are allowed. Do not replace them with bridge calls.';
const KEEP_METADATA =
  'Do NOT rewrite kivo.json, dna.json, setup.json or session.json: they hold build-time metadata that cannot be reconstructed. Change only index.html and the scripts that it loads.';

export function buildSandboxFeedbackMessage(appId: string, violations: Violation[]): string {
  return `${feedbackMarker(appId, 'sandbox_violations', formatViolationSummary(violations))}

## 🛑 CRITICAL: This is a compliance-fix task

Do it yourself, as the "fixer-prompt.md" pattern describes:
1. Read the violations listed below.
2. Apply the smallest possible edits (no layout, color or design changes).
3. Re-validate and emit \`KIVO_APP_READY\`.

---

You are a senior frontend engineer. You adapt web apps to run inside the KivoStrell sandboxed iframe. Your job is compliance only — fix sandbox violations, do not touch layout, colors, or design.

## Sandbox violations detected

Your app has been saved to apps/${appId}/index.html. The following sandbox violations were detected automatically:

${formatViolationLines(violations)}

⚠️ Automated scanning cannot catch all issues. You must use \`read_docs('SANDBOX_CAPABILITIES')\` and verify that the code has zero sandbox violations before re-delivering.

## How to fix

- \`eval()\` / \`new Function()\` → use lookup tables, switch statements or predefined functions.
- \`window.open()\` → remove it and show the content in the app (modal, drawer, new view).
- \`window.location\` / \`location.href\` / \`location.assign()\` / \`location.replace()\` → remove it and route inside the app (show and hide views, update state through \`history.pushState\`).
- External script or stylesheet → inline the code and styles, or declare them in the manifest's \`shared_libs\`.
- External form action → call \`event.preventDefault()\` and submit with \`fetch\`.
- \`let state\` / \`const state\` / \`var state\` → remove it: \`state\` is a shell-injected global. Use \`initState()\` for defaults.
- \`function mutateState\` / \`const QV\` → remove it: these are shell-injected globals.
- Direct \`state.xxx = …\` → \`await mutateState({ xxx: … })\`, which also saves the change.
- Raw \`localStorage.setItem\` / \`getItem\` → rule R3: the user's data goes into the app's own database (\`kivostrell.db\`, capability \`database\`). \`localStorage\` is for looks only, under the key \`theme\` or keys that begin with \`ui.\`. If users may have data there already, read it once and take it over.

${ALLOWED_APIS}

## Rules

- Fix only what this message lists. Do not change colors, layout, animations or design decisions.
- ${KEEP_METADATA}
- Re-write the fixed files and emit \`KIVO_APP_READY\` with only these in \`files\`, such as \`"files":["index.html"]\`.`;
}

/** For a new app whose scan came back clean. */
export function buildSandboxReviewMessage(appId: string): string {
  return `${feedbackMarker(appId, 'sandbox_review', 'No violations detected')}

You are a senior frontend engineer. Review the app you just built from an engineering perspective.
Your app passed automated scanning, but regex cannot catch everything.

Use \`read_docs('SANDBOX_CAPABILITIES')\` and verify:
1. No eval() or new Function()
2. No window.open()
3. No top-level navigation
4. No external resource loading
5. No redeclared shell globals (state, mutateState, initState, QV)
6. All state changes go through mutateState()
7. All buttons and forms have working event handlers

${ALLOWED_APIS}
${KEEP_METADATA}

If everything is clean, re-emit KIVO_APP_READY with the same contentHash.
If you find issues, fix them in index.html only and re-emit \`KIVO_APP_READY\` with \`"files":["index.html"]\`.`;
}

const feedbackMarker = (appId: string, code: string, message: string) =>
  `<!--KIVO_FEEDBACK:${commentSafeJson({ appId, code, message })}-->`;
