import { DebugSandboxGates } from '../self-test/debug-sandbox-gates.ts';
import type { DeliveryTarget } from './delivery-target.ts';
import { judgeSelfTest, type Verdict } from './verdict.ts';

/** Uses the installed app in a real view. Errors from before `since` belong to an older install. */
export async function selfTestInstalledApp(
  { server, installedAppId, runId, cwd, signal, locale }: DeliveryTarget,
  { functionalInput, since }: { functionalInput: string; since: string },
): Promise<Verdict> {
  const evidence = await new DebugSandboxGates({ locale }).collectVisualRuntimeEvidence({
    appId: installedAppId,
    appDataRoot: server.config.appDataRoot,
    runId,
    cwd,
    since,
    functionalInput,
    signal,
  });
  signal.throwIfAborted();
  const isFinal = evidence.functionalFailureCategory === 'desktop_unavailable';
  return { ...judgeSelfTest(evidence, locale), isFinal };
}
