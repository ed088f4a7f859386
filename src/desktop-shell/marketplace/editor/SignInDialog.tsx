import { Dialog } from '@kivostrell/ui';
import { refreshConfig, useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { AccountSection } from '../native/account/AccountSection.tsx';
import { ServiceAddressForm } from '../native/ServiceAddressForm.tsx';

/** For a user who wants to publish and isn't signed in, or no longer. */
export function SignInDialog(props: { onSignedIn(): void; onClose(): void }) {
  const t = useT();
  const config = useMarketplaceStore((state) => state.config);
  return (
    <Dialog
      open
      title={t('marketEditor.dialogTitle')}
      description={t(config?.base_url ? 'marketEditor.signInFirst' : 'marketService.notSet')}
      closeLabel={t('marketPage.close')}
      className="market-page"
      onClose={props.onClose}
    >
      {config?.base_url ? (
        <AccountSection config={config} onSignedIn={props.onSignedIn} />
      ) : (
        <ServiceAddressForm onSaved={refreshConfig} />
      )}
    </Dialog>
  );
}
