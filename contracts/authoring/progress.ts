// The phases that the progress card of a run passes through.
const PHASE_ORDER = ['requirement', 'design', 'build', 'autotest', 'install', 'done'] as const;

export type ProgressPhase = (typeof PHASE_ORDER)[number] | 'error';

const BUILD_CHECKPOINTS = [
  'dependency_resolved',
  'pack_prepared',
  'manifest_hash_verified',
] as const;

export interface ProgressEvent {
  runId?: string | undefined;
  /** Without one, the event counts as the next. */
  seq?: number | undefined;
  phase: ProgressPhase;
  checkpoint?: (typeof BUILD_CHECKPOINTS)[number] | null;
  /** 0 to 100 within the phase. */
  score?: number;
  text?: string | undefined;
}

/** `error` ranks after every phase, and an unknown phase before them. */
export function phaseIndexOf(phase: unknown): number {
  if (phase === 'error') return PHASE_ORDER.length;
  return (PHASE_ORDER as readonly unknown[]).indexOf(phase);
}
