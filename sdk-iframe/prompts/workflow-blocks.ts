// How a prompt tells the agent to work with `kivoapp`: it may prepare, and the host delivers.
import type { Locale } from '../../contracts/texts/translator.ts';
import { EDIT_PATCH_CONTRACT_BLOCK } from './prompt-blocks.ts';

export interface WorkflowTarget {
  appId: string;
  runId: string | undefined;
  isExistingApp: boolean;
  /** The user's language. */
  locale?: Locale | undefined;
}

const stopAfterEdits: Record<Locale, string> = {
  en: 'Stop after the last edit: the host installs and tests the app.',
  zh: '改完文件后停止，宿主负责安装和自测。',
};

export const CLI_PREFIX = '"$KIVOSTRELL_NODE" "$KIVOSTRELL_CLI"';
const targetAppId = '"$KIVOSTRELL_TARGET_APP_ID"';

function buildCliShellCommand(args: readonly string[]): string {
  const quote = (word: string) =>
    word === targetAppId || /^[\w./:=@%+-]+$/.test(word)
      ? word
      : `'${word.replaceAll("'", `'\\''`)}'`;
  return [CLI_PREFIX, ...args.map(quote)].join(' ');
}

function prepareInstruction({ runId, isExistingApp }: WorkflowTarget): string[] {
  const command = buildCliShellCommand([
    ...[isExistingApp ? 'edit' : 'create', 'prepare', '--app-id', targetAppId, '--dir', '.'],
    ...['--events', ...(runId ? ['--run-id', runId] : [])],
  ]);
  return ['- Only if .kivostrell-workspace.json is missing, run:', `  ${command}`];
}

export function directorWorkflowBlock(target: WorkflowTarget, hasReferences = false): string[] {
  const discovery =
    '- After prepare, read .kivostrell-source-discovery.json if present, inspect focused source evidence, then author the app.';
  const existingApp = [
    `- ${target.appId} is installed: edit prepare fills the workspace with its files. ${stopAfterEdits[target.locale ?? 'zh']}`,
    '',
    EDIT_PATCH_CONTRACT_BLOCK,
  ];
  return [
    'DIRECTOR WORKFLOW v3 - HARD GATE:',
    '- The current path is the create engine with kivoapp as director. The older create-v2 path no longer exists.',
    '- Do not run kivoapp deliver, dry-run, install, or update yourself, and do not use the legacy scaffold, pack-v2, install or update commands as a delivery workflow.',
    '- Do not create a nested app folder. Edit the prepared root files in place.',
    '- The host may already have run prepare. If .kivostrell-workspace.json exists, never run it again: preparing twice for the same run can abort the delivery state.',
    ...prepareInstruction(target),
    ...(hasReferences ? [discovery] : []),
    ...(target.isExistingApp ? existingApp : []),
  ];
}

export function followUpWorkflowBlock(target: WorkflowTarget): string[] {
  if (target.isExistingApp) return directorWorkflowBlock(target);
  return [
    'CREATE RESUME WORKFLOW - HARD GATE:',
    `- This continues the same new-app workspace and is no fresh create. The target app id stays ${target.appId}; commands use ${targetAppId}.`,
    '- The workspace counts as prepared only when .kivostrell-workspace.json exists.',
    '- If create prepare fails with "workspace is not empty" while that file is still missing, the workspace is stale and unprepared. Never deliver from it.',
    ...prepareInstruction(target),
    '- Edit the root index.html, manifest.json and icons as needed, then stop. Never run kivoapp deliver; the host delivers automatically.',
  ];
}

export function finalRepairWorkflowBlock({ appId }: WorkflowTarget): string[] {
  return [
    'FINAL RUNTIME REPAIR WORKFLOW:',
    `- The target app id stays ${appId}. Keep the prepared workspace and the root app files.`,
    '- Run no prepare, dry-run, deliver, install, update, pack or legacy delivery command in this phase.',
    '- Inspect only the runtime evidence that the blocker needs, edit the root app files, then stop. The host redeploys and verifies.',
  ];
}
