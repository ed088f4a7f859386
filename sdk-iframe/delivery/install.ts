// Installs a workspace on the app's branch copy. A manifest field that is refused is corrected or
// dropped: the app is installed first and repaired afterwards.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';

import {
  alignManifestIdentityForInstall,
  coerceManifestForInstall,
  parseManifestErrorField,
} from '../../contracts/authoring/manifest-coercion.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { describeLockTimeout, type LockRetryResult } from '../children/run-cli.ts';
import { KivoappAuthoringWorkflow } from '../cli-workflow/authoring-workflow.ts';
import type { DeliveryTarget } from './delivery-target.ts';

type InstallResult =
  { ok: true } | { ok: false; error: string; isAppFault: boolean; isInstalled?: boolean };

const maxCoercions = 6;
const hostFailure =
  /Error \[E_(?:LOCKED|REV_MISMATCH|CONFLICT|CONFLICT_USER_CANCEL|NOT_INSTALLED|NO_DESKTOP|RUNTIME_UNAVAILABLE|TIMEOUT|IO|WORKSPACE)\]/;
/** These quote the page's own errors, which can read like a complaint about a manifest field. */
const pageFailure = /Error \[E_(?:RUNTIME_PROBE|HOST_READY)\]/;
/** The page of the installed app doesn't answer. */
const notReady = /Error \[E_HOST_READY\]/;

/** Whether a delivery failed for a reason that no change to the app's files can repair. */
export const isHostFailure = ({ lockTimedOut, stderr }: LockRetryResult): boolean =>
  lockTimedOut || hostFailure.test(stderr);

export async function installWorkspace(target: DeliveryTarget): Promise<InstallResult> {
  const { server, appId, installedAppId, cwd, signal } = target;
  alignManifestIdentityForInstall(cwd, installedAppId);
  for (let coercions = 0; ; coercions++) {
    const result = await runDeliver(target);
    signal.throwIfAborted();
    if (result.code === 0) {
      const check = server.installedApps.verifyInstalledInCurrentClient(appId);
      return check.ok ? { ok: true } : { ok: false, error: check.error, isAppFault: false };
    }
    if (result.lockTimedOut) {
      return { ok: false, error: describeLockTimeout(result, target.locale), isAppFault: false };
    }
    const error = result.stderr.trim() || `deliver exited with code ${result.code}`;
    const isAppFault = !isHostFailure(result);
    const mayCoerce = isAppFault && !pageFailure.test(error) && coercions < maxCoercions;
    const coercion = mayCoerce ? coerceManifestForInstall(cwd, error) : undefined;
    if (!coercion?.changed) {
      return { ok: false, error, isAppFault, isInstalled: notReady.test(error) };
    }
    // The coercion's own notes exist only in Chinese.
    const field = parseManifestErrorField(error)?.field;
    const english = `The manifest field "${field}" could not be installed, so it was corrected or dropped`;
    target.say(`· ${target.locale === 'zh' ? coercion.note : english}`);
  }
}

function runDeliver(target: DeliveryTarget) {
  const { server, appId, runId, cwd: dir, signal } = target;
  const op = server.installedApps.getInstalledAppReference(appId) ? 'update' : 'create';
  let isInstalled = false;
  // The preview need not wait for the last gate, which loads the app's own view.
  const onOutput = (stdout: string) => {
    if (isInstalled) return;
    const events = parseEventJsonl(stdout);
    isInstalled = events.some(({ gate, state }) => gate === 'install' && state === 'passed');
    if (isInstalled) announcePreview(target);
  };
  const workflow = new KivoappAuthoringWorkflow(server.config);
  return workflow.deliver({ op, appId, dir, runId, signal, onOutput });
}

function announcePreview({ server, appId, emit }: DeliveryTarget): void {
  const candidate = server.installedApps.getPreviewCandidate(appId);
  if (!candidate) return;
  emit('preview_candidate', candidate);
  emit('app_preview_ready', candidate);
}

/** Lets the desktop tie an install to this run, whichever form of the id it is made under. */
export function writeStagingRunMeta(
  target: Pick<DeliveryTarget, 'server' | 'runId' | 'appId' | 'installedAppId'>,
  supersedesAppId: string | undefined,
) {
  const { server, runId } = target;
  const startedAt = new Date().toISOString();
  for (const appId of new Set([target.appId, target.installedAppId])) {
    const meta = { runId, appId, supersedesAppId: supersedesAppId ?? null, startedAt };
    try {
      const path = join(server.config.stagingRoot, appId, '.run-meta.json');
      replaceFileSync(path, JSON.stringify(meta, null, 2));
    } catch (error) {
      console.warn(`[chat] failed to persist staging run meta for ${appId}: ${messageOf(error)}`);
    }
  }
}
