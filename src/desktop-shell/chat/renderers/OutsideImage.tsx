// An image that a text refers to by its URL.
import { Button } from '@kivostrell/ui';
import { ImageDown } from 'lucide-react';
import { createContext, useContext, useState } from 'react';
import { useT } from '../../../store/translate.ts';

/**
 * The addresses in a text that may be loaded unasked: loading sends them to a server, and an agent that obeys a
 * stranger could put anything into them. It is undefined for a text by the user, whose links all open.
 */
export const HarmlessAddresses = createContext<readonly string[] | undefined>([]);

interface OutsideImageProps {
  url: string | undefined;
  alt: string;
  title?: string | undefined;
}

export function OutsideImage({ url, alt, title }: OutsideImageProps) {
  const t = useT();
  const isHarmless = useContext(HarmlessAddresses)?.includes(url ?? '');
  const [isWanted, setWanted] = useState(false);
  if (!url || isHarmless || isWanted) {
    return <img className="md-image" src={url} alt={alt} title={title} />;
  }
  const { host = '', pathname = '', search = '' } = URL.parse(url) ?? {};
  return (
    <>
      <Button
        size="sm"
        icon={ImageDown}
        title={alt}
        onClick={(event) => {
          // The image may be the content of a link.
          event.preventDefault();
          setWanted(true);
        }}
      >
        {t('messages.showImage', { host })}
      </Button>{' '}
      <span className="text-xs text-muted wrap-anywhere">{pathname + search}</span>
    </>
  );
}

/** A diagram's nodes can be images and links as well. Takes sanitised markup. */
export const withoutAddresses = (svg: string) =>
  svg.replace(/<(\/?)(?:image|a)(?=[\s/>])/gi, '<$1g');
