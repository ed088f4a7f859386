import { Button } from '@kivostrell/ui';
import { useState } from 'react';
import { useSetupView } from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import { OfficialLoginDialog } from './OfficialLoginDialog.tsx';

/** Replaces the key field when the selected catalog provider is the official channel. */
export function OfficialLoginField() {
  const t = useT();
  const { hasExistingKey } = useSetupView();
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="flex flex-col gap-2">
      <Button size="lg" onClick={() => setOpen(true)}>
        {t(hasExistingKey ? 'official.loggedIn' : 'official.loginWithPhone')}
      </Button>
      <p className="text-xs text-muted">{t('official.description')}</p>
      {isOpen && (
        <OfficialLoginDialog onClose={() => setOpen(false)} onSuccess={() => setOpen(false)} />
      )}
    </div>
  );
}
