// Stops chains of wakes and model calls that feed each other.
import type { RuntimeRecords } from './runtime-records.ts';

const MAX_LLM_CALLS = 8;
const MAX_JOB_WAKES = 16;
export const MAX_CHAIN_MS = 600_000;

type FuseVerdict = { ok: true } | { ok: false; decisionId: string; rejectReason: 'RECURSION_FUSE' };

export class RecursionFuse {
  readonly #chains = new Map<string, { startedAt: number; llmCalls: number; jobWakes: number }>();
  readonly #records: RuntimeRecords;

  constructor(records: RuntimeRecords) {
    this.#records = records;
  }

  /** Refused calls count too, so a chain that has tripped stays tripped. */
  admit(call: { appId: string; chainId?: string | undefined; kind: 'llm' | 'job' }): FuseVerdict {
    const { appId, chainId, kind } = call;
    if (!chainId) return { ok: true };
    // Apps choose their chain ids, and one must not be able to trip another's.
    const key = JSON.stringify([appId, chainId]);
    const now = Date.now();
    const chain = this.#chains.get(key) ?? { startedAt: now, llmCalls: 0, jobWakes: 0 };
    this.#chains.set(key, chain);
    chain[kind === 'llm' ? 'llmCalls' : 'jobWakes'] += 1;

    const elapsedMs = now - chain.startedAt;
    const isWithinCounts = chain.llmCalls <= MAX_LLM_CALLS && chain.jobWakes <= MAX_JOB_WAKES;
    if (isWithinCounts && elapsedMs <= MAX_CHAIN_MS) return { ok: true };
    const rejectReason = 'RECURSION_FUSE';
    const { decisionId } = this.#records.createDecision({
      appId,
      plane: 'control',
      policyVersion: 'runtime-v2.3-recursion-fuse',
      verdict: 'deny',
      rejectReason,
      inputs: { appId, chainId, kind, ...chain, elapsedMs },
    });
    return { ok: false, decisionId, rejectReason };
  }
}
