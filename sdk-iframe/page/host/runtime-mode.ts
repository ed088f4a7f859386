// With a host, the page always runs in the "sdk" mode; asking for it only has the host confirm that.
import type { RuntimeMode } from '../../../contracts/authoring/run-record.ts';
import { readStorage, writeStorage } from '../persistence/storage.ts';
import { getState, setState } from '../state.ts';
import { askHost } from './channel.ts';

export const RUNTIME_MODE_REQUEST = 'runtime-mode';
const storageKey = 'kivostrell_runtime_mode';
const timeoutMs = 60_000;

let pending: Promise<boolean> | undefined;

export function storeRuntimeMode(): void {
  setState({ runtimeMode: 'sdk' });
  writeStorage(storageKey, 'sdk');
}

/** A developer who opens the page by itself can choose direct runs in its storage. */
export function restoreRuntimeMode(): void {
  if (readStorage(storageKey) === 'cli') setState({ runtimeMode: 'cli' });
}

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
