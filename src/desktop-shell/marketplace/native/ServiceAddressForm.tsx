import { useState } from 'react';
import { isWebAddress } from '../../../../contracts/marketplace/marketplace-url.ts';
import { updateConfig, useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { Field, Form } from './Field.tsx';
import { Card, Messages, Pill } from './layout.tsx';

export function ServiceAddressForm({ onSaved }: { onSaved(): unknown }) {
  const t = useT();
  const stored = useMarketplaceStore((state) => state.config?.base_url ?? '');
  const [edited, setEdited] = useState<string>();
  const [outcome, setOutcome] = useState<{ error?: string; success?: string }>({});
  const address = edited ?? stored;

  async function save() {
    if (!isWebAddress(address.trim())) {
      return setOutcome({ error: t('marketService.invalidAddress') });
    }
    const reply = await updateConfig({ base_url: address.trim() });
    if (!reply.ok) return setOutcome({ error: reply.error });
    setEdited(undefined);
    setOutcome({ success: t('marketAccount.saved') });
    onSaved();
  }

  return (
    <Card>
      <Form onSubmit={save}>
        <Field
          type="url"
          label={t('marketService.address')}
          help={t('marketService.addressHelp')}
          placeholder="https://"
          value={address}
          onChange={setEdited}
        >
          <Pill tone="primary" type="submit">
            {t('marketService.connect')}
          </Pill>
        </Field>
        <Messages {...outcome} />
      </Form>
    </Card>
  );
}
