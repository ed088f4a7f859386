import { useEffect, useState } from 'react';
import { useBridgeFor } from '../../../bridge/use-bridge.ts';
import { ToolStatusIndicator } from './ToolStatusIndicator.tsx';

const HIDE_DELAY_MS = 2_000;

/** The agent's activity in an app's pane. It lingers, so that it doesn't flicker between runs. */
export function WorkflowProgress({ agentId, appId }: { agentId: string; appId: string }) {
  const { sending, typing, toolUseStatus } = useBridgeFor(agentId, appId);
  const isActive = sending || typing;
  const [isVisible, setVisible] = useState(isActive);
  if (isActive && !isVisible) setVisible(true);
  useEffect(() => {
    if (isActive) return;
    const timer = setTimeout(() => setVisible(false), HIDE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isActive]);
  return isVisible ? <ToolStatusIndicator tools={toolUseStatus} /> : null;
}
