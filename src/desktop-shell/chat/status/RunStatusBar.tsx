// The elapsed time of the current run, shown above the composer.
import { useEffect, useState } from 'react';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useT } from '../../../store/translate.ts';

export function RunStatusBar({ agentId }: { agentId: string }) {
  const t = useT();
  const isInScope = useKivoAgentBridge(
    ({ activeAgentId }) => !activeAgentId || activeAgentId === agentId,
  );
  const isSending = useKivoAgentBridge((state) => state.sending) && isInScope;
  const isCancelling = useKivoAgentBridge((state) => state.cancelling) && isInScope;
  const seconds = useRunSeconds(isSending);
  if (!isSending && !isCancelling) return null;
  return (
    <div className="run-status">
      {isCancelling && <span>{t('messages.cancelling')}</span>}
      <span>{formatElapsed(seconds)}</span>
    </div>
  );
}

function useRunSeconds(isSending: boolean): number {
  // As of the run's last phase, which also tells a reloaded page.
  const runElapsedMs = useKivoAgentBridge((state) => state.runElapsedMs);
  const [elapsedMs, setElapsedMs] = useState(0);
  useEffect(() => {
    if (!isSending) return;
    const startedAt = Date.now() - runElapsedMs;
    const tick = () => setElapsedMs(Date.now() - startedAt);
    tick();
    const timer = setInterval(tick, 1_000);
    return () => {
      clearInterval(timer);
      setElapsedMs(0);
    };
  }, [isSending, runElapsedMs]);
  return Math.floor(elapsedMs / 1_000);
}

function formatElapsed(seconds: number): string {
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
