import { useMemo } from 'react';
import { generateQRModules } from './encode-qr.ts';

interface QRCodeProps {
  data: string;
  /** The accessible name. */
  label: string;
  size?: number;
  foreground?: string;
  background?: string;
}

/** Has no quiet zone, so leave a margin around it. Renders nothing when the text is too long. */
export function QRCodeSVG(props: QRCodeProps) {
  const { data, label, size = 200, foreground = '#ffffff', background = 'transparent' } = props;
  const modules = useMemo(() => generateQRModules(data), [data]);
  if (modules.length === 0) return null;
  // One path: separate squares would show seams at fractional sizes.
  const path = modules
    .flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : '')))
    .join('');
  return (
    <svg role="img" aria-label={label} width={size} height={size} viewBox={`0 0 ${size} ${size}`}>
      {background !== 'transparent' && <rect width={size} height={size} fill={background} />}
      <path d={path} fill={foreground} transform={`scale(${size / modules.length})`} />
    </svg>
  );
}
