// The instructions with which somebody's own AI coding tool builds apps through kivoapp.
import { fileURLToPath } from 'node:url';

export const entryScript = fileURLToPath(new URL('../cli.mjs', import.meta.url));

/** Marks a file that `kivoapp setup` may replace. */
export const MANAGED_MARKER =
  '<!-- Written by kivoapp setup. Remove this line to keep your edits. -->';

export function renderSkill(): string {
  return `# Building a KivoStrell app

An app is a small web page with a \`manifest.json\`. It runs inside the KivoStrell desktop, which has to be open. If \`kivoapp\` is not on the PATH, run it as \`"${process.execPath}" "${entryScript}"\`.

1. Read \`kivoapp rules\` once: files, manifest, design and the \`window.kivostrell\` API.
2. Prepare an empty folder. For a new app: \`kivoapp create prepare --app-id app.local.NAME --dir FOLDER\`. To change an installed one: \`kivoapp edit prepare --app-id ID --dir FOLDER\`.
3. Edit the files at the root of that folder. Do not create a nested app folder.
4. Run \`kivoapp deliver --dir FOLDER\`. It validates, test-loads, installs and opens the app. Fix what it reports and run it again. (If the desktop itself started you, skip this step: it delivers when you stop.)
5. Look at the result with \`kivoapp inspect ID\` and \`kivoapp logs ID --type runtime-errors\`. \`kivoapp probe ID FILE\` runs a script in the page.

Every command takes \`--help\` and \`--json\`. Never write into the desktop's own app folders.`;
}

export function renderInstallableSkill(): string {
  return `---
description: Build or change a KivoStrell app
---
${MANAGED_MARKER}

${renderSkill()}

The user's request: $ARGUMENTS`;
}
