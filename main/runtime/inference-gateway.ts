// Holds the model calls made for an app to the recursion fuse and to its token budgets.
import type { RecursionFuse } from './recursion-fuse.ts';
import type { RuntimeRecords } from './runtime-records.ts';

const PACKAGE_TRUST_BUDGET_CAPS = {
  'dev-unsigned': { perRunTokens: 250_000, dailyTokens: 2_000_000 },
  verified: { perRunTokens: 1_000_000, dailyTokens: 10_000_000 },
};

type PackageTrustLevel = keyof typeof PACKAGE_TRUST_BUDGET_CAPS;

export interface InferenceGatewayRequest {
  appId: string;
  prompt: string;
  systemContext?: string | undefined;
  appData?: unknown;
  chainId?: string | undefined;
  maxTokens?: number | undefined;
  trustLevel?: PackageTrustLevel;
  /** Can only lower the caps of the trust level. */
  manifestBudget?: { dailyTokens?: number | undefined; perRunTokens?: number | undefined };
}

type InferenceRejectReason = 'BUDGET_EXCEEDED' | 'RECURSION_FUSE';

type InferenceGatewayResult<Answer> =
  | { ok: true; decisionId: string; answer: Answer }
  | { ok: false; decisionId: string; rejectReason: InferenceRejectReason };

function estimateTokens(request: InferenceGatewayRequest): number {
  const { prompt, systemContext = '', appData = {}, maxTokens = 0 } = request;
  const characters = prompt.length + systemContext.length + JSON.stringify(appData).length;
  return Math.ceil(characters / 4) + Math.max(0, maxTokens);
}

export class InferenceGateway {
  /** Estimated tokens by app and UTC date. */
  readonly #usage = new Map<string, number>();
  readonly #records: RuntimeRecords;
  readonly #fuse: RecursionFuse;

  constructor(records: RuntimeRecords, fuse: RecursionFuse) {
    this.#records = records;
    this.#fuse = fuse;
  }

  /** A model call that rejects costs nothing, and its error reaches the caller. */
  async run<Answer>(
    request: InferenceGatewayRequest,
    callModel: () => Promise<Answer>,
  ): Promise<InferenceGatewayResult<Answer>> {
    const { appId, chainId, trustLevel = 'dev-unsigned', manifestBudget } = request;
    const chain = this.#fuse.admit({ appId, chainId, kind: 'llm' });
    if (!chain.ok) return chain;

    const caps = PACKAGE_TRUST_BUDGET_CAPS[trustLevel];
    const perRunBudget = Math.min(manifestBudget?.perRunTokens ?? Infinity, caps.perRunTokens);
    const dailyBudget = Math.min(manifestBudget?.dailyTokens ?? Infinity, caps.dailyTokens);
    const estimatedTokens = estimateTokens(request);
    const day = `${appId}:${new Date().toISOString().slice(0, 10)}`;
    const currentDailyTokens = this.#usage.get(day) ?? 0;
    const decision = { appId, plane: 'ai', policyVersion: 'runtime-v2.3-llm-budget' } as const;
    const inputs = { trustLevel, estimatedTokens, perRunBudget, dailyBudget };

    if (estimatedTokens > perRunBudget || currentDailyTokens + estimatedTokens > dailyBudget) {
      const rejectReason = 'BUDGET_EXCEEDED';
      const { decisionId } = this.#records.createDecision({
        ...decision,
        verdict: 'deny',
        rejectReason,
        inputs: { ...inputs, currentDailyTokens, chainId },
      });
      return { ok: false, decisionId, rejectReason };
    }
    const { decisionId } = this.#records.createDecision({
      ...decision,
      verdict: 'allow',
      inputs: {
        ...inputs,
        promptChars: request.prompt.length,
        hasSystemContext: !!request.systemContext,
        hasAppData: !!request.appData,
        chainId,
      },
    });
    const answer = await callModel();
    this.#usage.set(day, (this.#usage.get(day) ?? 0) + estimatedTokens);
    return { ok: true, decisionId, answer };
  }
}
