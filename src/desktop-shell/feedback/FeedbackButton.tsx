import { IconButton } from '@kivostrell/ui';
import { MessageSquareWarning } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { useT } from '../../store/translate.ts';

const FeedbackConfirmDialog = lazy(() => import('./FeedbackConfirmDialog.tsx'));

export function FeedbackButton() {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        icon={MessageSquareWarning}
        label={t('feedback.entry')}
        onClick={() => setOpen(true)}
      />
      <Suspense>{isOpen && <FeedbackConfirmDialog onClose={() => setOpen(false)} />}</Suspense>
    </>
  );
}
