// The prompt of a direct run, in which the coding agent drives the command-line tool by itself.
import type { DescribedElement } from '../../../contracts/element-block.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { normalizeAppTitle } from '../cards/done-payload.ts';
import type { PageConfig } from '../state.ts';
import { getLocale } from '../texts/catalog.ts';
import { buildPromptWithSelection } from './selection.ts';

type Subject = Pick<PageConfig, 'appId' | 'appName' | 'existingApp' | 'cliAuthoringMode'>;

const authoringRules = [
  'Use the existing /kivoapp workflow and the kivoapp CLI as the source of truth.',
  'Prepare or edit the current workspace, author the prepared root files in place, then stop so the host can deliver.',
  'Do not create nested app folders. Do not use legacy scaffold/pack/install paths.',
  'Use bypass permission mode already provided by this embedded coding-agent CLI runner.',
];

const policies = {
  create: {
    planMode: 'create_requires_user_approved_plan',
    uiPolicy: [
      'Use DESIGN.md as the generated-app design contract.',
      'Build the actual usable app as the first screen.',
      'Pick a product role and define app-local canvas, surface, accent, semantic, type, spacing, radius, and state tokens before styling.',
      'Keep controls complete and ergonomic for the requested workflow.',
      'Follow the platform affordances and manifest rules returned by kivoapp skill/rules/authoring-context.',
    ],
  },
  edit: {
    planMode: 'skip_for_edit',
    editPolicy: [
      'Do not enter AuthoringPlan approval mode for installed-app edits.',
      'Start from live runtime evidence, then apply the smallest patch that satisfies the user request.',
      'Preserve existing app intent, data, manifest identity, storage keys, and working UI structure.',
      'Use DESIGN.md only when the user asks for redesign, polish, layout/style changes, or a visual usability fix.',
    ],
  },
};

export function buildCliAuthoringPrompt(
  prompt: string,
  selection: DescribedElement[],
  { appId, appName, existingApp, cliAuthoringMode: mode }: Subject,
): string {
  const request = buildPromptWithSelection(prompt, selection);
  if (mode !== 'create' && mode !== 'edit') return request;
  const contract = {
    contract: 'kivostrell.kivoapp.design-md.v1',
    mode,
    appId,
    appName: normalizeAppTitle(appName),
    locale: toEngineLocale(getLocale()),
    userRequest: prompt.trim(),
    authoringRules,
    ...policies[mode],
  };
  return [
    '/kivoapp',
    '',
    "You are executing the KivoStrell /kivoapp authoring skill inside KivoStrell's embedded coding-agent CLI runner. Do not treat /kivoapp as visible chat text.",
    'Before making changes, use the installed kivoapp skill workflow: run kivoapp skill and kivoapp rules when you need the full contract.',
    `Mode: ${mode.toUpperCase()}`,
    `App ID in scope: ${appId || 'not provided'}`,
    `Existing app: ${existingApp ? 'yes' : 'no'}`,
    mode === 'edit'
      ? `Run kivoapp edit prepare --app-id ${appId || '<appId>'} --dir . --events before editing prepared files.`
      : 'If .kivostrell-workspace.json does not already exist, run kivoapp create prepare --dir . --events before editing prepared files.',
    'After prepare, read .kivostrell-authoring-context.json and follow it as machine truth.',
    'Do not run kivoapp deliver, dry-run, install, or update yourself; the KivoStrell host will deliver automatically after your file edits.',
    '',
    'DESIGN.md contract:',
    JSON.stringify(contract, null, 2),
    '',
    'User request:',
    request,
  ].join('\n');
}
