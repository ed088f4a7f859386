import { Popover } from '@base-ui/react/popover';
import { useLayoutEffect } from 'react';
import { sendAbort } from '../../../bridge/run-dispatch.ts';
import { useT } from '../../../store/translate.ts';
import { Icon } from '../../Icon.tsx';
import { focusComposer } from './focus.ts';

/** Ends the agent's work, after a question: a slip must not cost an hour of it. */
export function StopButton() {
  const t = useT();
  // It goes with the work that it ends, or that ends by itself: who was here goes on writing.
  useLayoutEffect(
    () => () => {
      if (document.activeElement?.closest('[data-stop]')) setTimeout(focusComposer);
    },
    [],
  );
  return (
    <Popover.Root>
      <Popover.Trigger
        data-stop=""
        aria-label={t('shell.stop')}
        title={t('shell.stop')}
        className="flex size-9 cursor-pointer items-center justify-center rounded-full border border-line hover:bg-(--kivo-interactive-hover)"
      >
        <Icon name="stop" className="size-5 fill-current" />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Positioner side="top" align="end" sideOffset={8} className="z-30">
          <Popover.Popup
            data-stop=""
            className="w-72 rounded-2xl border border-line bg-raised p-4 text-primary shadow-raised outline-none"
          >
            <Popover.Title className="font-semibold">{t('composer.stopQuestion')}</Popover.Title>
            <Popover.Description className="mt-1 text-[13px] text-muted">
              {t('composer.stopDetail')}
            </Popover.Description>
            <div className="mt-3 flex justify-end gap-2">
              <Popover.Close className="quiet-button px-3! py-1.5!">
                {t('composer.keepGoing')}
              </Popover.Close>
              <Popover.Close
                className="main-button danger-button px-3! py-1.5!"
                onClick={sendAbort}
              >
                {t('shell.stop')}
              </Popover.Close>
            </div>
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
