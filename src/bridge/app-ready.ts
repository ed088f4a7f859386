// An agent says that an app is ready. Apps can't be installed from the shell yet, so the answer in
// the chat is all that a person gets.
import type { KivoAgentOp } from '../../contracts/engine/vocabulary.ts';

export async function handleKivoAgentAppReady(
  appId: string,
  op: KivoAgentOp,
  _data: Record<string, unknown>,
  _agentId: string,
): Promise<void> {
  console.log(`[KivoAgent:install] ▶ KIVO_APP_READY → appId=${appId} op=${op}`);
}
