// The official channel's tab in the model setup: login, quota, devices and the choice of model.
import { Button } from '@kivostrell/ui';
import { Gift } from 'lucide-react';
import { useState } from 'react';
import { getOfficialOrigin } from '../../official-channel/official-route.ts';
import { useT } from '../../store/translate.ts';
import { Field } from '../onboarding/Field.tsx';
import { ConfigControls } from './ConfigControls.tsx';
import { DeviceList } from './DeviceList.tsx';
import { OfficialLoginDialog } from './OfficialLoginDialog.tsx';
import { QuotaBar } from './QuotaBar.tsx';
import { useOfficialAccount } from './use-official-account.ts';
import { errToMessage } from './use-phone-login.ts';

export function OfficialAccountSection({ onSaved }: { onSaved(): void }) {
  const t = useT();
  return (
    <>
      <header className="flex items-center gap-3">
        <span className="grid size-10 shrink-0 place-items-center rounded-xl bg-accent/10 text-accent-text">
          <Gift className="size-5" />
        </span>
        <div>
          <h2 className="font-semibold">{t('official.title')}</h2>
          <p className="text-xs text-muted">{t('official.description')}</p>
        </div>
      </header>
      {getOfficialOrigin() ? <Account onSaved={onSaved} /> : <p>{t('official.noService')}</p>}
    </>
  );
}

function Account({ onSaved }: { onSaved(): void }) {
  const t = useT();
  const { view, reload, unbind } = useOfficialAccount();
  const [isLoginOpen, setLoginOpen] = useState(false);
  const alert = 'problem' in view && view.problem && (
    <p role="alert" className="text-danger-text">
      {errToMessage(view.problem, t)}
    </p>
  );
  if (view.kind === 'loading') return <p className="text-muted">{t('official.loading')}</p>;
  if (view.kind === 'ready') {
    const { phoneMasked, quota, devices } = view.account;
    return (
      <>
        <p className="flex justify-between">
          <span className="font-medium">{t('official.phone')}</span>
          {phoneMasked}
        </p>
        <QuotaBar quota={quota} />
        <Field label={t('official.devices')}>
          <DeviceList devices={devices} onUnbind={unbind} />
          {alert}
        </Field>
        <ConfigControls jwt={view.jwt} onSaved={onSaved} />
      </>
    );
  }
  return (
    <>
      {alert}
      {view.kind === 'loggedOut' && (
        <p>{t(view.hasExpired ? 'official.expired' : 'official.loggedOut')}</p>
      )}
      <Button tone="primary" size="lg" onClick={() => setLoginOpen(true)}>
        {t('official.loginWithPhone')}
      </Button>
      {isLoginOpen && (
        <OfficialLoginDialog
          onClose={() => setLoginOpen(false)}
          onSuccess={() => {
            setLoginOpen(false);
            reload();
          }}
        />
      )}
    </>
  );
}
