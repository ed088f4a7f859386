import { Dialog, type DialogProps } from '@kivostrell/ui';
import { useT } from '../store/translate.ts';

/** For a dialog that opens by itself: the user goes on typing, and enters it by a click or F6. */
export function UnaskedDialog(props: DialogProps) {
  const t = useT();
  return <Dialog {...props} unaskedHint={t('shell.enterQuestion')} />;
}
