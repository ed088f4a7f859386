import { Button, Select } from '@kivostrell/ui';
import { useState } from 'react';
import {
  type OfficialPersistProtocol,
  persistOfficialLogin,
} from '../../model-config/official-login.ts';
import {
  isOfficialModel,
  OFFICIAL_MODEL,
  OFFICIAL_MODELS,
  type OfficialModel,
} from '../../official-channel/official-route.ts';
import { useT } from '../../store/translate.ts';
import { readRouteValue } from '../../store/ui/route-values.ts';
import { Field } from '../onboarding/Field.tsx';

const models = OFFICIAL_MODELS.map((value) => ({ value, label: value }));
const protocols: OfficialPersistProtocol[] = ['anthropic', 'openai-chat'];

function storedModel() {
  const model = readRouteValue('kivoagent-model');
  return isOfficialModel(model) ? model : OFFICIAL_MODEL;
}

/** Saving makes the official channel the live route. */
export function ConfigControls({ jwt, onSaved }: { jwt: string; onSaved(): void }) {
  const t = useT();
  const [model, setModel] = useState(storedModel);
  const [protocol, setProtocol] = useState<OfficialPersistProtocol>('anthropic');
  const [isChoosing, setChoosing] = useState(false);
  const [status, setStatus] = useState<'idle' | 'saving' | 'failed'>('idle');
  const isSaving = status === 'saving';
  const save = async (button: Element) => {
    setStatus('saving');
    try {
      await persistOfficialLogin({ jwt, protocol, model });
      // The user may have gone elsewhere in the meantime.
      if (button.isConnected) onSaved();
    } catch (error) {
      console.error('[OfficialAccountSection] save config failed:', error);
      setStatus('failed');
    }
  };
  return (
    <>
      <Field label={t('setup.model')}>
        <Select<OfficialModel>
          label={t('setup.model')}
          items={models}
          value={model}
          disabled={isSaving}
          onChange={setModel}
        />
        <div className="flex min-h-7 items-center gap-2 text-xs text-muted">
          {t('official.protocol')}: {!isChoosing && protocol}
          {protocols.map((choice) => {
            // The current choice doubles as the "Change" link, so it keeps the focus.
            const isCurrent = choice === protocol;
            if (!isChoosing && !isCurrent) return null;
            const chooserTone = isCurrent ? 'primary' : 'secondary';
            return (
              <Button
                key={choice}
                size="sm"
                tone={isChoosing ? chooserTone : 'link'}
                disabled={isSaving}
                onClick={() => {
                  setProtocol(choice);
                  setChoosing(!isChoosing);
                }}
              >
                {isChoosing ? choice : t('official.change')}
              </Button>
            );
          })}
        </div>
      </Field>
      <Button
        tone="primary"
        size="lg"
        disabled={isSaving}
        onClick={(event) => save(event.currentTarget)}
      >
        {t(isSaving ? 'official.saving' : 'setup.saveAndStart')}
      </Button>
      {status === 'failed' && (
        <p role="alert" className="text-danger-text">
          {t('official.saveError')}
        </p>
      )}
    </>
  );
}
