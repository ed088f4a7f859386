// Whether the agent is at work on an app, from whichever chat. What it has done is not to be merged before
// it is tested, so the tests count too.
import { type KivoAgentBridgeState, useKivoAgentBridge } from './bridge-store.ts';
import { useBuildProgress } from './build-progress.ts';
import { isInProgress, isWaiting } from './build-session.ts';

export const isAgentWorkingOn = (appId: string): boolean =>
  isRunOn(appId, useKivoAgentBridge.getState(), findBuiltApp());

export function useIsAgentWorkingOn(appId: string): boolean {
  const builtAppId = useBuildProgress(findBuiltApp);
  return useKivoAgentBridge((bridge) => isRunOn(appId, bridge, builtAppId));
}

/** The main chat's runs name no app, but they show their progress on it. */
const isRunOn = (
  appId: string,
  { sending, activeAppId }: KivoAgentBridgeState,
  builtAppId: string | undefined,
) => sending && (activeAppId === appId || builtAppId === appId);

function findBuiltApp({ sessions } = useBuildProgress.getState()): string | undefined {
  const session = sessions.kivoagent;
  return session && isInProgress(session) && !isWaiting(session) ? session.appId : undefined;
}
