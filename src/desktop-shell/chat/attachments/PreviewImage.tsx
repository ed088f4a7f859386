import { type ReactNode, useState } from 'react';

interface PreviewImageProps {
  source: string | undefined;
  name: string;
  className: string;
  /** The fallback, shown while there is no image to display. */
  children: ReactNode;
}

/** An image with a fallback, since browsers cannot decode every format that users attach (HEIC). */
export function PreviewImage({ source, name, className, children }: PreviewImageProps) {
  const [failedSource, setFailedSource] = useState<string>();
  if (!source || source === failedSource) return children;
  return (
    <img src={source} alt={name} className={className} onError={() => setFailedSource(source)} />
  );
}
