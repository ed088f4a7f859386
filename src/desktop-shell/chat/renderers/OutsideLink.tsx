// A link in a text. A click sends its address to a server, and the words of the link can hide what is in it.
import { Button, Dialog } from '@kivostrell/ui';
import { type MouseEvent, type ReactNode, useContext, useRef, useState } from 'react';
import { useT } from '../../../store/translate.ts';
import { openInBrowser } from '../../open-in-browser.ts';
import { HarmlessAddresses } from './OutsideImage.tsx';

interface OutsideLinkProps {
  url: string | undefined;
  /** The text of the link is its address. */
  showsAddress: boolean;
  children: ReactNode;
}

export function OutsideLink({ url = '', showsAddress, children }: OutsideLinkProps) {
  const t = useT();
  const harmless = useContext(HarmlessAddresses);
  const link = useRef<HTMLAnchorElement>(null);
  const [isAsking, setAsking] = useState(false);
  const isClear = showsAddress || !/^https?:/i.test(url) || !harmless || harmless.includes(url);
  const ask = (event: MouseEvent) => {
    if (isClear || event.button === 2) return;
    event.preventDefault();
    setAsking(true);
  };
  const close = () => setAsking(false);
  return (
    <>
      <a
        ref={link}
        className="md-link"
        href={url || undefined}
        target="_blank"
        rel="noopener noreferrer"
        onClick={ask}
        onAuxClick={ask}
      >
        {children}
      </a>
      {isAsking && (
        <Dialog
          open
          size="sm"
          title={t('messages.openAddress')}
          description={t('messages.addressMayTell', { host: URL.parse(url)?.host ?? url })}
          finalFocus={link}
          onClose={close}
          actions={
            <>
              <Button onClick={close}>{t('messages.cancel')}</Button>
              <Button
                onClick={() => {
                  close();
                  openInBrowser(url);
                }}
              >
                {t('messages.openShort')}
              </Button>
            </>
          }
        >
          <p className="wrap-anywhere">{url}</p>
        </Dialog>
      )}
    </>
  );
}
