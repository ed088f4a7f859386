// An image that a text refers to by its URL.
import { Button } from '@kivostrell/ui';
import { ImageDown } from 'lucide-react';
import { createContext, useContext, useState } from 'react';
import { useT } from '../../../store/translate.ts';

/**
 * True around text from apps and their agents. Loading an image sends its URL to a server, which
 * would let an app out whose network is switched off. So the user has to ask for such images.
 */
export const IsAppText = createContext(false);

interface OutsideImageProps {
  url: string | undefined;
  alt: string;
  title?: string | undefined;
}

export function OutsideImage({ url, alt, title }: OutsideImageProps) {
  const t = useT();
  const isAppText = useContext(IsAppText);
  const [isWanted, setWanted] = useState(false);
  if (!url || !isAppText || isWanted) {
    return <img className="md-image" src={url} alt={alt} title={title} />;
  }
  return (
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
      {t('messages.showImage', { host: URL.parse(url)?.host ?? '' })}
    </Button>
  );
}

/** A diagram's nodes can be images as well. Takes sanitised markup. */
export const withoutImages = (svg: string) => svg.replace(/<(\/?)image\b/gi, '<$1g');
