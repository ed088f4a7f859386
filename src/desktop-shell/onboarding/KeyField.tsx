import { type ReactNode, useState } from 'react';
import { isLocalAddress } from '../../model-config/route-helpers.ts';
import { handleKeyChange, useSetupForm, useSetupView } from '../../model-config/setup/index.ts';
import { useT } from '../../store/ui/ui-store.ts';
import { Icon } from '../Icon.tsx';
import { Field } from './Field.tsx';

/** The children are hints; a refused key comes before them. */
export function KeyField({ children }: { children?: ReactNode }) {
  const t = useT();
  const apiKey = useSetupForm((form) => form.apiKey);
  const authFailed = useSetupForm((form) => form.authFailed);
  const { hasExistingKey } = useSetupView();
  const [isShown, setShown] = useState(false);
  const toggle = isShown ? t.hideKey : t.showKey;
  return (
    <Field label={t.apiKey}>
      {(id) => (
        <>
          <div className="relative">
            <input
              id={id}
              type={isShown ? 'text' : 'password'}
              value={apiKey}
              placeholder={hasExistingKey ? '••••••••' : 'sk-...'}
              autoComplete="off"
              spellCheck={false}
              aria-invalid={authFailed}
              aria-describedby={authFailed ? `${id}-error` : undefined}
              onChange={(event) => handleKeyChange(event.target.value)}
              className="text-control pr-10! font-mono"
            />
            <button
              type="button"
              aria-label={toggle}
              title={toggle}
              className="icon-button absolute inset-y-1 right-1 grid place-items-center"
              onClick={() => setShown(!isShown)}
            >
              <Icon name={isShown ? 'eyeOff' : 'eye'} />
            </button>
          </div>
          {authFailed ? (
            <p id={`${id}-error`} role="alert" className="text-xs text-danger-text">
              {t.keyRefused}
            </p>
          ) : (
            children
          )}
        </>
      )}
    </Field>
  );
}

/** People who run a model themselves have no key to paste. */
export function LocalKeyHint({ address }: { address: string }) {
  const t = useT();
  return isLocalAddress(address) ? <p className="text-xs text-muted">{t.localKeyHint}</p> : null;
}
