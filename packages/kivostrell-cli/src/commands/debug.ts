// Thin clients of the desktop's debug routes.
import type { InspectResult, Scope } from '../../../../contracts/debug/inspect.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { isRecord } from '../../../../contracts/records.ts';
import { CliError, usageError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { callDesktop, notInstalled } from '../desktop.ts';
import { readInputFile } from '../read-input-file.ts';
import { findTargetApp } from '../target-app.ts';

const STABLE_COPY_NOTE =
  'This is the stable copy, which the user has open. It lacks the latest changes of the branch copy, which shows while the app is open in its editor.';

export const check: Run = async (args) => {
  const appId = findTargetApp(args);
  const file = args.text('--body');
  if (!file) throw usageError('--body is missing');
  return { data: await callDesktop('debugCheck', { appId, input: await readBody(file) }) };
};

export const inspect: Run = async (args) => {
  const appId = findTargetApp(args);
  const file = args.text('--body');
  if (file)
    return { data: await callDesktop('debugInspect', { appId, input: await readBody(file) }) };

  // First, because a snapshot loads an app that isn't open and the inspection does not.
  const { visual, install } = await callDesktop('runtimeSnapshot', {
    appId,
    input: { includeScreenshot: false, tail: 1 },
  });
  if (!visual.ok) {
    const { installed } = await callDesktop('appInfo', { appId });
    throw installed ? new CliError('E_RUNTIME_UNAVAILABLE', visual.error) : notInstalled(appId);
  }
  const scopes: Scope[] = args.has('--dom') ? ['errors', 'console', 'dom'] : ['errors', 'console'];
  const record = await callDesktop('debugInspect', { appId, input: { scopes } });
  const { dom, ...evidence } = (record as InspectResult).evidence;
  // `dom` is `{ tree, text }`, or a reference to them if they are too large.
  const note = install.lacksBranchChanges && { note: STABLE_COPY_NOTE };
  return { data: { appId, ...note, ...evidence, visibleText: visual.visibleText, ...dom } };
};

export const probe: Run = async (args) => {
  const [appId, file = ''] = args.positionals;
  const script = `(async () => {\n${await readInputFile(file)}\n})()`;
  const { value = null } = await callDesktop('probe', { appId, input: { script } });
  return { data: { appId, value: JSON.stringify(value) }, text: JSON.stringify(value, null, 2) };
};

async function readBody(file: string): Promise<Record<string, unknown>> {
  const text = String(await readInputFile(file));
  try {
    const body: unknown = JSON.parse(text);
    if (isRecord(body)) return body;
  } catch (error) {
    throw new CliError('E_VALIDATION', `${file} is not valid JSON: ${messageOf(error)}`);
  }
  throw new CliError('E_VALIDATION', `${file} has to hold a JSON object.`);
}
