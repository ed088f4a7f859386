import { LoaderCircle } from 'lucide-react';
import { cx } from '../class-names.ts';

/** Without a `label` it is decoration: the text beside it says what is loading. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  const role = label ? { role: 'img', 'aria-label': label } : {};
  return <LoaderCircle {...role} className={cx('motion-safe:animate-spin', className)} />;
}
