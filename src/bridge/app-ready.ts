// Handles the agent's app-ready marker. The shell can't install apps yet, so this only logs it.
import type { KivoAgentOp } from '../../contracts/engine/vocabulary.ts';

export async function handleKivoAgentAppReady(
  appId: string,
  op: KivoAgentOp,
  _data: Record<string, unknown>,
  _agentId: string,
): Promise<void> {
  console.log(`[KivoAgent:install] ▶ KIVO_APP_READY → appId=${appId} op=${op}`);
}
