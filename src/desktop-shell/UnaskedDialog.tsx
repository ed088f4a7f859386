import { Dialog, type DialogProps, isModalOpen } from '@kivostrell/ui';
import { useState } from 'react';
import { useT } from '../store/translate.ts';

/** For a dialog that opens by itself: the user goes on typing, and enters it by a click or F6. */
export function UnaskedDialog(props: DialogProps) {
  const t = useT();
  // Beside a modal dialog it could not be reached. It then mostly answers a click in that one.
  const [isAboveModal] = useState(isModalOpen);
  return <Dialog {...props} unaskedHint={isAboveModal ? undefined : t('shell.enterQuestion')} />;
}
