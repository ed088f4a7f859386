import { Button, cx, Dialog, Input } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { useT } from '../../store/translate.ts';

const CODE_LENGTH = 6;
const CONNECTING_MS = 1_500;

/** No service redeems codes yet, so every code fails, and the dialog says so beforehand. */
export default function ReceiveCodeDialog(props: { onClose(): void; onPickFile(): void }) {
  const t = useT();
  const [code, setCode] = useState('');
  const [status, setStatus] = useState<'idle' | 'connecting' | 'error'>('idle');
  useEffect(() => {
    if (status !== 'connecting') return;
    const timer = setTimeout(() => setStatus('error'), CONNECTING_MS);
    return () => clearTimeout(timer);
  }, [status]);
  const isComplete = code.length === CODE_LENGTH;
  const submit = () => isComplete && setStatus('connecting');
  const statusTexts = {
    idle: '',
    connecting: t('receiveCode.connecting'),
    error: `${t('receiveCode.failed')} (server not ready)`,
  };
  return (
    <Dialog
      open
      size="sm"
      title={t('receiveCode.title')}
      description={t('receiveCode.body')}
      closeLabel={t('shell.close')}
      onClose={props.onClose}
      actions={
        <>
          <Button
            onClick={() => {
              props.onClose();
              props.onPickFile();
            }}
          >
            {t('receiveCode.addKivoApp')}
          </Button>
          <Button
            tone="primary"
            disabled={!isComplete}
            isBusy={status === 'connecting'}
            onClick={submit}
          >
            {t(status === 'connecting' ? 'receiveCode.connecting' : 'receiveCode.submit')}
          </Button>
        </>
      }
    >
      <Input
        inputMode="numeric"
        maxLength={CODE_LENGTH}
        aria-label={t('receiveCode.code')}
        aria-invalid={status === 'error'}
        placeholder={t('receiveCode.placeholder')}
        className={cx(
          'h-14 text-center font-mono text-2xl tracking-[0.4em]',
          status === 'error' && 'border-danger',
        )}
        value={code}
        onChange={({ target }) => {
          setCode(target.value.replace(/\D/g, ''));
          setStatus('idle');
        }}
        onKeyDown={({ key }) => key === 'Enter' && submit()}
      />
      <p
        role="status"
        className={cx(
          'mt-2 min-h-4 text-center text-xs',
          status === 'error' ? 'text-danger-text' : 'text-muted',
        )}
      >
        {statusTexts[status]}
      </p>
    </Dialog>
  );
}
