import type { DeliveryLedger } from '../../contracts/authoring/delivery-ledger.ts';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import type { SdkInputStream } from './input-stream.ts';

interface RunController {
  abortController: AbortController;
  /** Call when the run has ended. */
  cleanup(): void;
}

/** Hands a user's message to a running orchestrator. False if it no longer takes input. */
type InterjectionWriter = (text: string, kind: 'interjection') => boolean;

/** What the routes need to reach a live run. All maps are keyed by run id. */
export class RunRegistry {
  /** A controller also stands under the ids of its app, so that a new run supersedes it. */
  readonly activeRuns = new Map<string, AbortController>();
  readonly activeInputStreams = new Map<string, SdkInputStream>();
  readonly activeOrchestratorInputs = new Map<string, InterjectionWriter>();
  readonly activeLedgers = new Map<string, DeliveryLedger>();

  /** Aborts any run that is registered under one of the ids. */
  createRunController(appId?: string, supersedesAppId?: string, runId?: string): RunController {
    const keys = [appId, supersedesAppId, runId].filter(isSafeId);
    const abortController = new AbortController();
    for (const key of keys) {
      this.activeRuns.get(key)?.abort(`superseded by ${appId || 'new SDK request'}`);
    }
    const removers = keys.map((key) => register(this.activeRuns, key, abortController));
    const cleanup = () => {
      for (const remove of removers) remove();
    };
    return { abortController, cleanup };
  }
}

/** Sets a map entry. The returned function removes it unless it has been replaced since. */
export function register<Value>(map: Map<string, Value>, key: string, value: Value): () => void {
  map.set(key, value);
  return () => {
    if (map.get(key) === value) map.delete(key);
  };
}
