import type { EngineStatus, KivoAgentEngine } from '@kivostrell/kivoagent';
import type { UiEngineState, UiEngineStatus } from '../../contracts/engine/status.ts';
import { messageOf } from '../../contracts/message-of.ts';

export type FactoryError = NonNullable<UiEngineStatus['factoryError']>;

/** Derives the status shown in the shell. Never throws: a failing status query is a state too. */
export function deriveUiEngineStatus(
  engine: Pick<KivoAgentEngine, 'getEngineStatus'> | undefined,
  factoryError: FactoryError | undefined,
): UiEngineStatus {
  if (!engine) {
    return factoryError
      ? { state: 'unknown-error', loopActive: false, factoryError }
      : { state: 'no-engine', loopActive: false };
  }
  try {
    const report = engine.getEngineStatus();
    const { loopActive, lastStartError } = report;
    return { state: stateOf(report), loopActive, ...(lastStartError && { lastStartError }) };
  } catch (error) {
    return {
      state: 'unknown-error',
      loopActive: false,
      factoryError: { message: messageOf(error), at: Date.now() },
    };
  }
}

function stateOf({ hasConfig, hasApiKey, lastStartError }: EngineStatus): UiEngineState {
  if (!hasConfig) return 'no-config';
  if (!hasApiKey) return 'no-apikey';
  if (!lastStartError) return 'ready';
  return lastStartError.code === 'unknown' ? 'unknown-error' : lastStartError.code;
}
