import { Button, Popover } from '@kivostrell/ui';
import { ChevronUp, Lock } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { readLiveRoute } from '../../../model-config/route-keys.ts';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useT } from '../../../store/translate.ts';
import { readRouteValue } from '../../../store/ui/route-values.ts';
import { focusComposer } from '../composer/focus.ts';

const ModelDropdown = lazy(() => import('./ModelDropdown.tsx'));
const KivoAgentConfigDialog = lazy(() => import('./KivoAgentConfigDialog.tsx'));

/** Names the current model and opens the list of others. Locked while the agent works. */
export function ModelSelectorButton() {
  const t = useT();
  const [shown, setShown] = useState<'dropdown' | 'dialog' | null>(null);
  const isLocked = useKivoAgentBridge(
    ({ sending, cancelling, pausedForUser, activeGateId, runPhase }) =>
      Boolean(sending || cancelling || pausedForUser || activeGateId || runPhase),
  );
  if (isLocked && shown === 'dropdown') setShown(null);
  const percent = useKivoAgentBridge((state) => Math.round(state.contextPct));
  // The route is read from local storage; subscribing to its version re-renders on a change.
  useKivoAgentBridge((state) => state._configVersion);
  // A route from environment variables is not in local storage.
  const engineModel = useKivoAgentBridge((state) => state.contextMeta?.model);
  const model = readLiveRoute()?.model ?? engineModel;
  const providerLabel = readRouteValue('kivoagent-provider-label') || 'KivoStrell';
  const name = model ?? t('modelSelector.notConfigured');
  const context = percent > 0 ? `\n${t('modelSelector.context', { percent })}` : '';
  return (
    <>
      <Popover
        label={t('setup.switchModel')}
        side="top"
        align="end"
        className="w-80 p-1.5"
        open={shown === 'dropdown'}
        onOpenChange={(open) => setShown(open ? 'dropdown' : null)}
        trigger={
          <Button
            tone="quiet"
            size="sm"
            data-model-trigger=""
            disabled={isLocked}
            title={isLocked ? t('modelSelector.locked') : `${providerLabel} · ${name}${context}`}
            aria-label={`${t(isLocked ? 'modelSelector.locked' : 'setup.switchModel')}: ${name}`}
            className="min-w-0 shrink"
          >
            <span className="truncate">{name.length > 16 ? `${name.slice(0, 14)}…` : name}</span>
            {isLocked ? <Lock className="size-3" /> : <ChevronUp className="size-3" />}
          </Button>
        }
      >
        <Suspense>
          <ModelDropdown
            model={model}
            providerLabel={providerLabel}
            onConnect={() => setShown('dialog')}
            onClose={() => setShown(null)}
          />
        </Suspense>
      </Popover>
      {shown === 'dialog' && (
        <Suspense>
          <KivoAgentConfigDialog
            onClose={() => {
              setShown(null);
              setTimeout(focusComposer);
            }}
          />
        </Suspense>
      )}
    </>
  );
}
