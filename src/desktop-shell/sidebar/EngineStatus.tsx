import { Button, cx } from '@kivostrell/ui';
import { useShallow } from 'zustand/react/shallow';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useHasOpenQuestion } from '../../store/open-question.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { statusMeta } from './engine-status.ts';

const dotColors = {
  waiting: 'bg-warn',
  error: 'bg-danger',
  running: 'bg-running',
  done: 'bg-done',
};

/** Shows whether the agent is online or busy; a click opens the model settings. */
export function EngineStatus() {
  const t = useT();
  const hasQuestion = useHasOpenQuestion();
  const { dot, label, sublabel } = useKivoAgentBridge(
    useShallow((state) => statusMeta({ ...state, hasQuestion }, state.contextMeta?.model ?? '', t)),
  );
  return (
    <Button
      tone="row"
      title={sublabel}
      className="shrink-0 gap-4.5 py-1.5 pl-4 text-xs"
      onClick={() => useUIStore.getState().openKivoAgentSettings()}
    >
      <span className={cx('size-2 shrink-0 rounded-full', dotColors[dot])} />
      <span className="min-w-0 flex-1">
        <span className="flex justify-between gap-2">
          <span>{label}</span>
          <span className="text-muted">v{__APP_VERSION__}</span>
        </span>
        <span className="line-clamp-2 wrap-anywhere text-muted">{sublabel}</span>
      </span>
    </Button>
  );
}
