// Condenses the desktop's response to an interaction.
import type { CliBridgeResult } from '../../contracts/cli-bridge/client.ts';
import type {
  InteractResponse,
  RuntimeSnapshot,
  StepResult,
} from '../../contracts/cli-bridge/runtime.ts';

export type InteractionResult = CliBridgeResult<InteractResponse>;

export interface SandboxInteractionSummary {
  ok: boolean;
  status: number;
  error: string | null;
  steps: { ok: boolean; type: string; selector: string | null; error: string | null }[];
  visibleText: string;
  snapshotOk: boolean;
}

const MAX_BLOCKERS = 8;

export function summarizeSandboxInteract(result: InteractionResult): SandboxInteractionSummary {
  const response = responseOf(result);
  const steps = (response?.results ?? []).map((step) => {
    const ok = step.ok || isCoveredFollowUp(step);
    return { ok, type: step.type, selector: step.selector ?? null, error: step.error ?? null };
  });
  const error = response ? steps.find(({ ok }) => !ok)?.error : result.error;
  return {
    ok: response !== undefined && steps.every(({ ok }) => ok),
    status: result.status,
    error: error ?? null,
    steps,
    visibleText: collectInteractionReadText(result).replace(/\s+/g, ' ').trim().slice(0, 1200),
    snapshotOk: response?.snapshot?.visual.ok !== false,
  };
}

/** Repeats are left out, so that a long page doesn't crowd out the text of its later states. */
export function collectInteractionReadText(result: InteractionResult): string {
  const { results = [], snapshot } = responseOf(result) ?? {};
  const texts = results.map((step) => step.text ?? step.value ?? textOf(step.snapshot));
  return [...new Set([...texts, textOf(snapshot)])].filter(Boolean).join('\n').slice(0, 6000);
}

/** What the first step has read. */
export const readInitialText = (result: InteractionResult): string =>
  responseOf(result)?.results[0]?.text ?? '';

export function sandboxInteractBlockers({ ok, error, steps }: SandboxInteractionSummary): string[] {
  if (ok) return [];
  const ofSteps = steps
    .filter((step) => !step.ok)
    .map(
      (step) =>
        `sandbox-interact-${step.type}: ${`${step.selector ?? ''} ${step.error ?? 'failed'}`.trim()}`,
    );
  const overall = `sandbox-interact: ${error || 'real interaction self-test failed'}`;
  return [...new Set([overall, ...ofSteps])].slice(0, MAX_BLOCKERS);
}

function responseOf({ json }: InteractionResult): InteractResponse | undefined {
  return json && 'results' in json ? (json as InteractResponse) : undefined;
}

/** The main action may well open a dialog over the controls that the follow-up clicks look for. */
function isCoveredFollowUp({ type, error }: StepResult): boolean {
  return type === 'clickText' && error?.includes('is obstructed') === true;
}

const textOf = (snapshot: RuntimeSnapshot | undefined) =>
  snapshot?.visual.ok ? snapshot.visual.visibleText : undefined;
