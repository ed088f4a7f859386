// What the user reads beside the dots when a run keeps them waiting.
import type { ModelStatus } from '../../../contracts/authoring/orchestrator-events.ts';
import type { RunEventPayloads } from '../../../contracts/authoring/run-events.ts';
import { isConnectionFailure } from '../../../contracts/engine/model-failure.ts';
import { getState, markChanged } from '../state.ts';
import { t } from '../texts/catalog.ts';

type HealthEvent = RunEventPayloads['health_event'];
type RetryStatus = Extract<ModelStatus, { state: 'retrying' }>;

const quietMs = 8000;
const maybeStuckMs = 15_000;

let tick: ReturnType<typeof setTimeout> | undefined;

/** A step of every refresh, which asks for the next one when the text is due to change. */
export function describeWait(): string {
  clearTimeout(tick);
  const { run, askDecision } = getState();
  if (!run || run.modelNotice) return run?.modelNotice ?? '';
  // Before its first phase, the agent may think for long. A question waits for the user.
  if (run.progress.phase === 'requirement' || askDecision) return '';
  const silenceMs = Date.now() - run.lastEventAt;
  const nextMs = [quietMs, maybeStuckMs].find((ms) => ms > silenceMs);
  if (nextMs) tick = setTimeout(markChanged, nextMs - silenceMs);
  if (silenceMs < quietMs) return '';
  const text = t('chat.stillWorking');
  return silenceMs < maybeStuckMs ? text : t('chat.maybeStuck', { text });
}

/** Undefined for an event that says nothing about the model, and empty if it is answering again. */
export function describeModelStatus(event: HealthEvent): string | undefined {
  const status = event as object;
  if (event.kind === 'model_status') return describe(status as ModelStatus);
  if (event.kind !== 'provider_api_retry') return undefined;
  return describe({ ...(status as RetryStatus), state: 'retrying' });
}

function describe(status: ModelStatus): string {
  switch (status.state) {
    case 'answering':
      return '';
    case 'silent':
      return t('chat.modelSilent');
    case 'writing':
      return t('chat.modelWriting', { file: status.file });
    case 'retrying': {
      const { attempt, maxRetries, retryDelayMs, error, code } = status;
      const key = isConnectionFailure(`${error}`, code) ? 'modelUnreachable' : 'modelBusy';
      const seconds = Math.ceil((retryDelayMs || 0) / 1000);
      return `${t(`chat.${key}`, { seconds })} (${attempt}/${maxRetries})`;
    }
  }
}
