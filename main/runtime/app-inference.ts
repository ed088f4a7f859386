import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { isRecord } from '../../contracts/records.ts';
import { readServedManifest, resolveServedFolder } from '../app-content/served-folder.ts';
import type { InferenceGatewayRequest } from './inference-gateway.ts';
import { getAdmission } from './services.ts';

const refusals = {
  BUDGET_EXCEEDED: "The call would exceed the app's token budget",
  RECURSION_FUSE: 'This chain of wakes and model calls has gone on too long',
};

/**
 * Makes a model call within the app's budgets, or throws a `BridgeError`. The manifest's
 * `trust_level` is ignored: nothing verifies it, so any app could raise its own caps.
 */
export async function callModelForApp<Answer>(
  request: Omit<InferenceGatewayRequest, 'trustLevel' | 'manifestBudget'>,
  callModel: () => Promise<Answer>,
): Promise<Answer> {
  const manifestBudget = readManifestBudget(request.appId);
  const result = await getAdmission().gateway.run({ ...request, manifestBudget }, callModel);
  if (result.ok) return result.answer;
  throw new BridgeError(result.rejectReason, refusals[result.rejectReason]);
}

function readManifestBudget(appId: string) {
  const hints = readServedManifest(resolveServedFolder(appId))?.performance;
  const { dailyTokens, perRunTokens } = isRecord(hints) ? hints : {};
  const number = (value: unknown) => (typeof value === 'number' ? value : undefined);
  return { dailyTokens: number(dailyTokens), perRunTokens: number(perRunTokens) };
}
