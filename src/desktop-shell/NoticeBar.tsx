import { Button } from '@kivostrell/ui';
import type { ReactNode } from 'react';

interface NoticeBarProps {
  action: string;
  onAction(): void;
  children: ReactNode;
}

/** Stands above the window's center until the user has dealt with it. */
export function NoticeBar({ action, onAction, children }: NoticeBarProps) {
  return (
    <div
      role="alert"
      className="flex items-center gap-4 border-b border-line bg-raised px-6 py-3 text-sm"
    >
      {children}
      <Button onClick={onAction}>{action}</Button>
    </div>
  );
}
