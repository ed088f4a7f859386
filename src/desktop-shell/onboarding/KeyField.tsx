import { IconButton, Input } from '@kivostrell/ui';
import { Eye, EyeOff } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { isLocalAddress } from '../../model-config/route-helpers.ts';
import { handleKeyChange, useSetupForm, useSetupView } from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import { Field } from './Field.tsx';

/** The children are hints, which the error for a rejected key replaces. */
export function KeyField({ children }: { children?: ReactNode }) {
  const t = useT();
  const apiKey = useSetupForm((form) => form.apiKey);
  const authFailed = useSetupForm((form) => form.authFailed);
  const { hasExistingKey } = useSetupView();
  const [isShown, setShown] = useState(false);
  return (
    <Field label={t('setup.apiKey')}>
      {(id) => (
        <>
          <div className="relative">
            <Input
              id={id}
              type={isShown ? 'text' : 'password'}
              value={apiKey}
              placeholder={hasExistingKey ? '••••••••' : 'sk-...'}
              autoComplete="off"
              spellCheck={false}
              aria-invalid={authFailed}
              aria-describedby={authFailed ? `${id}-error` : undefined}
              onChange={(event) => handleKeyChange(event.target.value)}
              className="pr-10 font-mono"
            />
            <IconButton
              icon={isShown ? EyeOff : Eye}
              label={isShown ? t('setup.hideKey') : t('setup.showKey')}
              className="absolute top-1 right-1"
              onClick={() => setShown(!isShown)}
            />
          </div>
          {authFailed ? (
            <p id={`${id}-error`} role="alert" className="text-xs text-danger-text">
              {t('setup.keyRefused')}
            </p>
          ) : (
            children
          )}
        </>
      )}
    </Field>
  );
}

/** Users of a local server have no key to paste. */
export function LocalKeyHint({ address }: { address: string }) {
  const t = useT();
  return isLocalAddress(address) ? (
    <p className="text-xs text-muted">{t('setup.localKeyHint')}</p>
  ) : null;
}
