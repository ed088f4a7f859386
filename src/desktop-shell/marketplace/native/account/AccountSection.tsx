import { TabPanel, Tabs } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import {
  askMarketplace,
  type MarketplaceConfig,
  refreshConfig,
} from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { Card, Messages, Pill, Section } from '../layout.tsx';
import { MarketTile } from '../MarketTile.tsx';
import { EmailForm } from './EmailForm.tsx';
import { PhoneForm } from './PhoneForm.tsx';
import { NO_MESSAGES, useCodeFlow } from './use-code-flow.ts';

interface AccountSectionProps {
  config: MarketplaceConfig;
  /** Only signs in, even if a session is there: it may have expired. */
  onSignedIn?(): void;
}

/** Signs the publisher in, and links or changes the account's e-mail address. */
export function AccountSection({ config, onSignedIn }: AccountSectionProps) {
  const t = useT();
  const [mail, sms] = [useCodeFlow(), useCodeFlow()];
  const [authMode, setAuthMode] = useState<'email' | 'phone'>('email');
  // Signing in again is the way out of an expired session.
  const [task, setTask] = useState<'rebind' | 'signIn' | undefined>(onSignedIn && 'signIn');
  const canRebind = useCanRebind(config);

  function turnTo(next: typeof task) {
    setTask(next);
    mail.update({ ...NO_MESSAGES, step: 'idle', code: '', ...(next && { recipient: '' }) });
    sms.update(NO_MESSAGES);
  }
  function switchTab(mode: typeof authMode) {
    setAuthMode(mode);
    mail.update(NO_MESSAGES);
    sms.update(NO_MESSAGES);
  }
  const onVerified = async () => {
    await refreshConfig();
    if (onSignedIn) onSignedIn();
    else setTask(undefined);
  };
  const cancel = task && !onSignedIn && (
    <Pill onClick={() => turnTo(undefined)}>{t('marketAccount.cancel')}</Pill>
  );

  if (!config.authenticated || task === 'signIn') {
    const tabs = [
      { value: 'email', label: t('marketAccount.tabEmail') },
      { value: 'phone', label: t('marketAccount.tabPhone') },
    ] as const;
    return (
      <Section label={t(authMode === 'email' ? 'marketAccount.bindEmail' : 'marketAccount.signIn')}>
        <Card>
          <Tabs
            label={t('marketAccount.signIn')}
            look="underline"
            listClassName="px-5 pt-1"
            tabs={tabs}
            value={authMode}
            onChange={switchTab}
          >
            <TabPanel value="email" keepMounted tabIndex={-1} className="outline-none">
              <EmailForm
                purpose="signIn"
                flow={mail}
                ownUsername={config.username}
                onVerified={onVerified}
              >
                {cancel}
              </EmailForm>
            </TabPanel>
            <TabPanel value="phone" keepMounted tabIndex={-1} className="outline-none">
              <PhoneForm flow={sms} isShown={authMode === 'phone'} onVerified={onVerified}>
                {cancel}
              </PhoneForm>
            </TabPanel>
          </Tabs>
        </Card>
      </Section>
    );
  }

  const { email, phone_masked, user_display_name, username } = config;
  if (task === 'rebind') {
    return (
      <Section label={t('marketAccount.rebind')}>
        <Card>
          <p className="bg-warn/12 px-5 py-2.5 text-[13px] wrap-anywhere text-warn-text">
            {t('marketAccount.rebindingNotice', { email })}
          </p>
          <EmailForm purpose="rebind" flow={mail} onVerified={onVerified}>
            {cancel}
          </EmailForm>
        </Card>
      </Section>
    );
  }

  const state = email ? 'bound' : phone_masked ? 'phoneSignedIn' : 'signedIn';
  return (
    <>
      <Card className="flex flex-wrap items-center gap-x-3.5 gap-y-3 p-5">
        <MarketTile size={44} radius={22} fallbackLetter={user_display_name || username} />
        <div className="min-w-40 flex-1">
          <p className="truncate font-semibold">{email || phone_masked || username}</p>
          <p className="text-xs text-muted">
            {t(`marketAccount.${state}`)}
            {email && !canRebind && ` · ${t('marketAccount.rebindCooldown')}`}
          </p>
          <Messages success={(email && mail.success) || sms.success} />
        </div>
        {email && canRebind && (
          <Pill onClick={() => turnTo('rebind')}>{t('marketAccount.rebind')}</Pill>
        )}
        <Pill onClick={() => turnTo('signIn')}>{t('marketAccount.signInAgain')}</Pill>
      </Card>
      {!email && (
        <Section label={t('marketAccount.linkEmail')}>
          <Card>
            <EmailForm purpose="link" flow={mail} onVerified={onVerified} />
          </Card>
        </Section>
      )}
    </>
  );
}

/** The service allows one change of address a day, so it is asked again after each. */
function useCanRebind({ authenticated, email }: MarketplaceConfig): boolean {
  const [canRebind, setCanRebind] = useState(true);
  useEffect(() => {
    if (!authenticated || !email) return;
    void askMarketplace((api) => api.marketplaceAuthBindingStatus?.()).then((status) =>
      setCanRebind(!('can_rebind' in status) || status.can_rebind !== false),
    );
  }, [authenticated, email]);
  return canRebind;
}
