import { Button, Dialog } from '@kivostrell/ui';
import { ChevronLeft } from 'lucide-react';
import { useRef, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { type Agreement, privacyPolicy, userAgreement } from './agreements.ts';

export function PrivacyDialog({ mode }: { mode: 'first-launch' | 'view' }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const { closePrivacyDialog } = useUIStore.getState();
  if (mode === 'first-launch') return <ConsentQuestion />;
  return (
    <Dialog
      open
      className="max-h-[80vh] w-105"
      title={privacyPolicy[locale].label}
      onClose={closePrivacyDialog}
      actions={<Button onClick={closePrivacyDialog}>{t('privacy.close')}</Button>}
    >
      <AgreementText agreement={privacyPolicy[locale]} />
    </Dialog>
  );
}

/** Must be answered: neither Escape nor the backdrop closes it. */
function ConsentQuestion() {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [viewing, setViewing] = useState<Agreement>();
  const agreeButton = useRef<HTMLButtonElement>(null);
  const goBack = () => {
    setViewing(undefined);
    setTimeout(() => agreeButton.current?.focus());
  };
  const link = (agreement: Agreement) => (
    <Button tone="link" onClick={() => setViewing(agreement)}>
      {t('privacy.link', { label: agreement.label })}
    </Button>
  );
  const title = (
    <span className="flex items-center gap-2">
      {viewing && (
        <Button
          autoFocus
          tone="quiet"
          size="sm"
          icon={ChevronLeft}
          className="-ml-2"
          onClick={goBack}
        >
          {t('privacy.back')}
        </Button>
      )}
      {viewing?.label ?? t('privacy.title')}
    </span>
  );
  const actions = (
    <>
      <Button onClick={quit}>{t('privacy.decline')}</Button>
      <Button ref={agreeButton} tone="primary" onClick={useUIStore.getState().acceptPrivacy}>
        {t('privacy.agree')}
      </Button>
    </>
  );
  return (
    <Dialog
      open
      role="alertdialog"
      initialFocus={agreeButton}
      className="max-h-[80vh] w-105"
      title={title}
      onClose={goBack}
      actions={!viewing && actions}
    >
      {viewing ? (
        <AgreementText agreement={viewing} />
      ) : (
        <div className="space-y-2 leading-relaxed">
          <p>{t('privacy.greeting')}</p>
          <p>
            {t('privacy.beforeLinks')}
            {link(userAgreement[locale])}
            {t('privacy.betweenLinks')}
            {link(privacyPolicy[locale])}
            {t('privacy.afterLinks')}
          </p>
        </div>
      )}
    </Dialog>
  );
}

function AgreementText({ agreement }: { agreement: Agreement }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls the text through it
    <p tabIndex={0} className="leading-relaxed whitespace-pre-wrap outline-none">
      {agreement.text}
    </p>
  );
}

function quit(): void {
  try {
    desktopAPI()?.quit?.();
  } finally {
    window.close();
  }
}
