import { Button, cx, Input } from '@kivostrell/ui';
import { type FormEvent, useId, useState } from 'react';
import { MAX_SIDE_EFFECT_TAG_LENGTH, type PreauthRequest } from '../../../contracts/ipc/runtime.ts';
import type { CronPreauthFingerprint } from '../../../contracts/mcp-export/install-check.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { Pill } from '../install/Pill.tsx';
import { UnaskedDialog } from '../UnaskedDialog.tsx';

interface Props {
  request: PreauthRequest;
  /** Without a fingerprint, the user has cancelled. */
  onComplete(fingerprint?: CronPreauthFingerprint): void;
}

const toneOfKind = { read: 'done', write: 'danger', exec: 'warn' } as const;
/** Above the limit, so that the user is told instead of being cut off. */
const maxTypedLength = 250;

export default function PreauthDialog({ request, onComplete }: Props) {
  const t = useT();
  const id = useId();
  const [typed, setTyped] = useState('');
  const [isPending, setPending] = useState(false);
  const [error, setError] = useState('');
  const { appId, appName, tool, inputSchemaPreview } = request;
  const { kind = 'read' } = tool;
  const sideEffectTag = typed.trim();
  const { length } = sideEffectTag;
  const isTooLong = length > MAX_SIDE_EFFECT_TAG_LENGTH;
  const canConfirm = length > 0 && !isTooLong && !isPending;

  async function confirm(event: FormEvent) {
    event.preventDefault();
    if (!canConfirm) return;
    setPending(true);
    setError('');
    try {
      const compute = desktopAPI()?.cronComputeFingerprint;
      if (!compute) throw new Error(t('cron.unavailable'));
      const result = await compute({ appId, toolName: tool.name, sideEffectTag });
      if (!result.ok) throw new Error(result.error.message || t('cron.failed'));
      onComplete(result.fingerprint);
    } catch (failure) {
      setError(messageOf(failure));
      setPending(false);
    }
  }

  return (
    <UnaskedDialog
      open
      onClose={() => isPending || onComplete()}
      title={
        <span className="flex items-center gap-2">
          <Pill tone={toneOfKind[kind]}>{kind.toUpperCase()}</Pill> {t('cron.title')}
        </span>
      }
      actions={
        <>
          <Button disabled={isPending} onClick={() => onComplete()}>
            {t('cron.cancel')}
          </Button>
          <Button tone="primary" type="submit" form={id} disabled={!canConfirm}>
            {t(isPending ? 'cron.pending' : 'cron.confirm')}
          </Button>
        </>
      }
    >
      <form id={id} onSubmit={confirm} className="flex flex-col gap-3 text-xs wrap-anywhere">
        {request.isRenewal && <p className="text-warn-text">{t('cron.renewal')}</p>}
        <div>
          <p className="font-mono text-sm">
            {appName} · {tool.name}
          </p>
          {tool.description && <p className="mt-1 text-muted">{tool.description}</p>}
        </div>
        {inputSchemaPreview !== undefined && (
          <details>
            <summary className="cursor-pointer text-muted">{t('cron.inputSchema')}</summary>
            <pre className="mt-1 max-h-40 overflow-auto rounded-lg bg-hover p-2">
              {JSON.stringify(inputSchemaPreview, null, 2)}
            </pre>
          </details>
        )}
        <div className="flex flex-col gap-1">
          <label htmlFor={`${id}-tag`}>{t('cron.tag')}</label>
          <Input
            id={`${id}-tag`}
            value={typed}
            maxLength={maxTypedLength}
            disabled={isPending}
            aria-invalid={isTooLong}
            className={cx(isTooLong && 'border-danger')}
            placeholder={t('cron.tagExamples')}
            onChange={({ target }) => setTyped(target.value)}
          />
          <p className={isTooLong ? 'text-danger-text' : 'text-muted'}>
            {isTooLong ? t('cron.tooLong', { length }) : `${length}/${MAX_SIDE_EFFECT_TAG_LENGTH}`}
          </p>
        </div>
        <p className="rounded-lg border border-warn bg-warn/5 p-3">{t('cron.notice')}</p>
        {error && (
          <p role="alert" className="rounded-lg border border-danger p-3 text-danger-text">
            {error}
          </p>
        )}
      </form>
    </UnaskedDialog>
  );
}
