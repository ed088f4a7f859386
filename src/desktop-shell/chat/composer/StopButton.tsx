import { Button, IconButton, Popover } from '@kivostrell/ui';
import { Square } from 'lucide-react';
import { useLayoutEffect, useState } from 'react';
import { sendAbort } from '../../../bridge/run-dispatch.ts';
import { useT } from '../../../store/translate.ts';
import { focusComposer } from './focus.ts';

const buttonOrPopover = '[data-stop], [role=dialog]:has([data-stop])';

/** Ends the agent's work, after a question: a slip must not cost an hour of it. */
export function StopButton() {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  // It goes with the work that it ends, or that ends by itself: who was here goes on writing.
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
            sendAbort();
          }}
        >
          {t('shell.stop')}
        </Button>
      </div>
    </Popover>
  );
}
