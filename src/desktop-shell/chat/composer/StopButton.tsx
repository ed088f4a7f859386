import { Button, IconButton, Popover } from '@kivostrell/ui';
import { Square } from 'lucide-react';
import { useLayoutEffect, useState } from 'react';
import { stopRun } from '../../../bridge/run-dispatch.ts';
import { useT } from '../../../store/translate.ts';
import { focusComposer } from './focus.ts';

const buttonOrPopover = '[data-stop], [role=dialog]:has([data-stop])';

/** Stops the run after a confirmation, since a stray click could discard a lot of work. */
export function StopButton() {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  // The button unmounts when the run ends; if it had the focus, move that to the composer.
  useLayoutEffect(
    () => () => {
      if (document.activeElement?.closest(buttonOrPopover)) setTimeout(focusComposer);
    },
    [],
  );
  return (
    <Popover
      label={t('composer.stopQuestion')}
      side="top"
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      className="w-72 p-4"
      trigger={
        <IconButton
          data-stop=""
          icon={Square}
          label={t('shell.stop')}
          tone="secondary"
          className="size-9 rounded-full *:size-3 *:fill-current"
        />
      }
    >
      <p className="font-semibold">{t('composer.stopQuestion')}</p>
      <p className="mt-1 text-[13px] text-muted">{t('composer.stopDetail')}</p>
      <div data-stop="" className="mt-3 flex justify-end gap-2">
        <Button onClick={() => setOpen(false)}>{t('composer.keepGoing')}</Button>
        <Button
          tone="danger"
          onClick={() => {
            setOpen(false);
            stopRun();
          }}
        >
          {t('shell.stop')}
        </Button>
      </div>
    </Popover>
  );
}
