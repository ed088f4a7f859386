import { Button, Dialog, type DialogProps, Input } from '@kivostrell/ui';
import { type FormEvent, useId, useState } from 'react';
import { SHARE_MODE_ALIASES, type ShareRegistrationOptions } from '../../../contracts/ipc/share.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { ChoicePills } from '../settings/ChoicePills.tsx';
import {
  buildShareChoice,
  SHARE_WIZARD_TTL_OPTIONS,
  suggestShareMode,
  type WizardState,
} from './share-rules.ts';
import { VisitorLimits } from './VisitorLimits.tsx';

interface ShareWizardProps extends Pick<DialogProps, 'finalFocus'> {
  app: KivoAppEntry;
  onConfirm(choice: ShareRegistrationOptions): void;
  onCancel(): void;
}

/** Mode, lifetime and PIN, on one page. */
export function ShareWizardDialog({ app, onConfirm, onCancel, finalFocus }: ShareWizardProps) {
  const t = useT();
  const id = useId();
  const [state, setState] = useState<WizardState>({
    shareMode: suggestShareMode(app),
    ttlId: '24h',
    pin: '',
  });
  const needsPin = state.shareMode === 'private-only';
  const confirm = (event: FormEvent) => {
    event.preventDefault();
    onConfirm(buildShareChoice(state));
  };
  return (
    <Dialog
      open
      title={t('shareWizard.title')}
      finalFocus={finalFocus}
      onClose={onCancel}
      actions={
        <>
          <Button onClick={onCancel}>{t('shareWizard.cancel')}</Button>
          <Button
            tone="primary"
            type="submit"
            form={id}
            disabled={needsPin && state.pin.trim() === ''}
          >
            {t('shareWizard.confirm')}
          </Button>
        </>
      }
    >
      <form id={id} className="flex flex-col gap-2" onSubmit={confirm}>
        <VisitorLimits app={app} />
        <h3 className="font-semibold">1. {t('shareWizard.mode')}</h3>
        <ChoicePills
          label={t('shareWizard.mode')}
          choices={SHARE_MODE_ALIASES.map((value) => ({ value, label: t(`shareWizard.${value}`) }))}
          value={state.shareMode}
          onChange={(shareMode) => setState({ ...state, shareMode })}
        />
        <p role="status" className="text-xs text-muted">
          {t(`shareWizard.${state.shareMode}Detail`)}
        </p>
        <h3 className="mt-3 font-semibold">2. {t('shareWizard.lifetime')}</h3>
        <ChoicePills
          label={t('shareWizard.lifetime')}
          choices={SHARE_WIZARD_TTL_OPTIONS.map(({ id: value }) => ({
            value,
            label: t(`shareWizard.${value}`),
          }))}
          value={state.ttlId}
          onChange={(ttlId) => setState({ ...state, ttlId })}
        />
        <label htmlFor={`${id}-pin`} className="mt-3 font-semibold">
          3. {t(needsPin ? 'shareWizard.pin' : 'shareWizard.optionalPin')}
        </label>
        <Input
          id={`${id}-pin`}
          aria-describedby={`${id}-hint`}
          autoComplete="off"
          spellCheck={false}
          value={state.pin}
          onChange={({ target }) => setState({ ...state, pin: target.value })}
        />
        <p id={`${id}-hint`} className="text-xs text-muted">
          {t('shareWizard.pinDetail')}
        </p>
      </form>
    </Dialog>
  );
}
