import { Button, Dialog } from '@kivostrell/ui';
import type { ReactNode } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import type { ImKind } from '../../store/ui/navigation-slice.ts';
import { BotStatusBadge } from './BotStatusBadge.tsx';
import { hasUnknownOwner, isActive, succeed, useBots } from './bots.ts';
import type { Action } from './use-action.ts';

interface BotDialogProps {
  kind: ImKind;
  action: Action;
  canStart: boolean;
  start(): Promise<unknown>;
  onClose(): void;
  /** Goes before the start and stop button. */
  extraButton?: ReactNode;
  children: ReactNode;
}

/** What both bots' dialogs have: the status, the start and stop button, and the latest error. */
export function BotDialog(props: BotDialogProps) {
  const { kind, action } = props;
  const t = useT();
  const bot = useBots((bots) => bots[kind]);
  const isRunning = isActive(bot.status);
  const toggle = isRunning ? 'stop' : 'start';
  const stop = () => succeed(desktopAPI()?.[kind]?.stop?.());
  return (
    <Dialog
      open
      onClose={props.onClose}
      title={t(`im.${kind}`)}
      description={t('im.ownerOnly')}
      closeLabel={t('shell.close')}
    >
      <div className="flex flex-col gap-3">
        <div className="flex items-center gap-2 rounded-xl border border-line p-3">
          <div role="status" className="min-w-0 flex-1">
            <BotStatusBadge bot={bot} className="font-medium" />
            {bot.account && (
              <p className="pl-3.5 text-xs wrap-anywhere text-muted">{bot.account}</p>
            )}
          </div>
          {props.extraButton}
          <Button
            tone={isRunning ? 'secondary' : 'primary'}
            disabled={!isRunning && !props.canStart}
            isBusy={action.busy === toggle}
            onClick={() => action.run(toggle, isRunning ? stop : props.start)}
          >
            {t(`im.${toggle}`)}
          </Button>
        </div>
        {hasUnknownOwner(bot.status) && (
          <p role="alert" className="rounded-xl bg-warn/10 p-3 wrap-anywhere">
            {t('im.ownerUnknown')}
          </p>
        )}
        {props.children}
        {action.error && (
          <p role="alert" className="wrap-anywhere text-danger-text">
            {action.error}
          </p>
        )}
      </div>
    </Dialog>
  );
}
