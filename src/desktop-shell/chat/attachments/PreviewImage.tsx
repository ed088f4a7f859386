import { type ReactNode, useState } from 'react';

interface PreviewImageProps {
  source: string | undefined;
  name: string;
  className: string;
  /** Stands in its place as long as there is nothing to see. */
  children: ReactNode;
}

/** People attach pictures in formats that no browser draws, such as those of their phones. */
export function PreviewImage({ source, name, className, children }: PreviewImageProps) {
  const [undrawable, setUndrawable] = useState<string>();
  if (!source || source === undrawable) return children;
  return (
    <img src={source} alt={name} className={className} onError={() => setUndrawable(source)} />
  );
}
