import { useState } from 'react';
import { updateConfig } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { Field, Form, FormFooter } from '../Field.tsx';
import { Card, Messages, Pill } from '../layout.tsx';

interface Profile {
  user_display_name: string;
  username: string;
}

export function PublisherInfo({ stored }: { stored: Profile }) {
  const t = useT();
  const [edits, setEdits] = useState<Partial<Profile>>({});
  const [outcome, setOutcome] = useState<{ error?: string; success?: string }>({});
  const { user_display_name, username } = { ...stored, ...edits };
  const edit = (field: keyof Profile) => (value: string) => {
    setEdits({ ...edits, [field]: value });
    setOutcome({});
  };

  async function save() {
    setOutcome({});
    const reply = await updateConfig({
      user_display_name: user_display_name.trim(),
      username: username.trim(),
    });
    if (reply.ok) {
      setEdits({});
      return setOutcome({ success: t('marketAccount.saved') });
    }
    const error = /taken|已被/i.test(reply.error) ? t('marketAccount.usernameTaken') : reply.error;
    setOutcome({ error: error || t('marketAccount.saveFailed') });
  }

  return (
    <Card>
      <Form onSubmit={save}>
        <Field
          label={t('marketAccount.displayNameLabel')}
          help={t('marketAccount.displayNameHelp')}
          placeholder={t('marketAccount.displayNamePlaceholder')}
          value={user_display_name}
          onChange={edit('user_display_name')}
        />
        <Field
          label={t('marketAccount.usernameLabel')}
          help={t('marketAccount.usernameHelp')}
          placeholder={t('marketAccount.usernamePlaceholder')}
          className="font-mono"
          value={username}
          onChange={edit('username')}
        />
        <FormFooter messages={<Messages {...outcome} />}>
          <Pill tone="primary" type="submit">
            {t('marketAccount.save')}
          </Pill>
        </FormFooter>
      </Form>
    </Card>
  );
}
