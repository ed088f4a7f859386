// The page always runs in the "sdk" mode; asking for it only has the host confirm that.
import type { RuntimeMode } from '../../../contracts/authoring/run-record.ts';
import { writeStorage } from '../persistence/storage.ts';
import { getState, setState } from '../state.ts';
import { askHost } from './channel.ts';

export const RUNTIME_MODE_REQUEST = 'runtime-mode';
const timeoutMs = 60_000;

let pending: Promise<boolean> | undefined;

export const storeRuntimeMode = () => writeStorage('kivostrell_runtime_mode', 'sdk');

/** Resolves to whether the host confirmed the mode. Callers share a pending request. */
export async function requestRuntimeMode(mode: RuntimeMode): Promise<boolean> {
  storeRuntimeMode();
  if (mode !== 'sdk' || !getState().isEmbedded) return false;
  setState({ isRequestingMode: true });
  pending ??= askHost(RUNTIME_MODE_REQUEST, { type: 'runtime_mode_request', mode }, timeoutMs).then(
    (answer) => {
      pending = undefined;
      setState({ isRequestingMode: false });
      return answer !== undefined;
    },
  );
  return pending;
}
