import { MessageSquareWarning } from 'lucide-react';
import { useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import FeedbackConfirmDialog from '../feedback/FeedbackConfirmDialog.tsx';
import { SettingsRow } from './SettingsRow.tsx';

export function FeedbackRow() {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <SettingsRow
        icon={MessageSquareWarning}
        title={t('feedback.title')}
        description={t(
          desktopAPI()?.feedbackServiceUrl ? 'feedback.entryDetail' : 'feedback.logsOnly',
        )}
        onClick={() => setOpen(true)}
      />
      {isOpen && <FeedbackConfirmDialog onClose={() => setOpen(false)} />}
    </>
  );
}
