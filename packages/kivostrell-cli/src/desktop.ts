// Calls the running desktop, and turns its refusals into errors that say what to do.
import { loadAwareSignal } from '@kivostrell/node-kit/load-aware-timeout';
import {
  type BridgeCallOptions,
  type CliBridgeFailure,
  callBridge,
} from '../../../contracts/cli-bridge/client.ts';
import { findDiscoveryFile } from '../../../contracts/cli-bridge/discovery.ts';
import type { BridgeCalls, BridgeRouteName } from '../../../contracts/cli-bridge/routes.ts';
import { TEST_TIMEOUT_MS } from '../../../contracts/self-test/report.ts';
import { CliError, toCliError } from './cli-error.ts';

export const NO_DESKTOP_CODE = 'E_NO_DESKTOP';
/** These may wait for the user to answer a dialog. */
const untimedRoutes: BridgeRouteName[] = ['install', 'update'];
const NOTE_AFTER_MS = 20_000;
const WAITING_NOTE =
  'Still waiting for KivoStrell. It may be asking the user a question: tell them to look at its window.\n';

export async function callDesktop<Route extends BridgeRouteName>(
  route: Route,
  options: BridgeCallOptions<BridgeCalls[Route]['input']>,
): Promise<BridgeCalls[Route]['output']> {
  const isUntimed = untimedRoutes.includes(route);
  const signal = options.signal ?? (isUntimed ? undefined : loadAwareSignal(TEST_TIMEOUT_MS));
  const note = isUntimed
    ? setTimeout(() => process.stderr.write(WAITING_NOTE), NOTE_AFTER_MS)
    : undefined;
  const result = await callBridge(route, { ...options, signal }).finally(() => clearTimeout(note));
  if (result.ok) return result.json;
  if (signal?.aborted) throw new CliError('E_TIMEOUT', 'the desktop did not answer in time.');
  throw toDesktopError(result);
}

export function toDesktopError({ status, error, json }: CliBridgeFailure<unknown>): CliError {
  const isAnswer = json !== null && status !== 401;
  if (isAnswer) return toCliError(error, json);
  const file = findDiscoveryFile();
  const reason = error.includes('ENOENT')
    ? `KivoStrell is not running (there is no ${file})`
    : `KivoStrell does not answer; ${file} is probably stale (${error})`;
  return new CliError(NO_DESKTOP_CODE, `${reason}. Start the desktop and try again.`);
}

export const notInstalled = (appId: string) =>
  new CliError('E_NOT_INSTALLED', `${appId} is not installed. Check the id, or create the app.`);
