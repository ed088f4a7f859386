import { Button, IconButton, Input, TabPanel, Tabs } from '@kivostrell/ui';
import { Eye, EyeOff } from 'lucide-react';
import { type FormEvent, useEffect, useId, useState } from 'react';
import { useT } from '../../store/translate.ts';
import { ChoicePills } from '../settings/ChoicePills.tsx';
import { BotDialog } from './BotDialog.tsx';
import {
  createQrFlow,
  type FeishuForm,
  loadForm,
  saveForm,
  startSavedBot,
  testForm,
} from './feishu-setup.ts';
import { QrLogin } from './QrLogin.tsx';
import { type Action, useAction } from './use-action.ts';

const SECRET_PLACEHOLDER = '•'.repeat(12);
const SAVED_MARK_MS = 2000;
const emptyForm: FeishuForm = { appId: '', domain: 'feishu', secret: '', hasSecret: false };

export default function FeishuConfigDialog({ onClose }: { onClose(): void }) {
  const t = useT();
  const action = useAction();
  const [mode, setMode] = useState<'scan' | 'manual'>('scan');
  const [form, setForm] = useState(emptyForm);
  useEffect(() => void loadForm().then(setForm, () => {}), []);

  async function save(): Promise<void> {
    await saveForm(form);
    setForm(await loadForm());
  }

  async function startRegistered(): Promise<void> {
    setForm(await loadForm());
    await startSavedBot();
  }

  const modes = [
    { value: 'scan', label: t('im.modeScan') },
    { value: 'manual', label: t('im.modeManual') },
  ] as const;
  return (
    <BotDialog
      kind="feishu"
      action={action}
      canStart={!!form.appId.trim() && (form.hasSecret || !!form.secret.trim())}
      start={() => save().then(startSavedBot)}
      onClose={onClose}
    >
      <Tabs label={t('im.mode')} tabs={modes} value={mode} onChange={(next) => setMode(next)}>
        <TabPanel value="scan" className="mt-3">
          <QrLogin
            kind="feishu"
            flow={createQrFlow(form.domain)}
            onLoggedIn={() => action.run('start', startRegistered)}
          />
        </TabPanel>
        <TabPanel value="manual" className="mt-3">
          <CredentialsForm form={form} onChange={setForm} action={action} save={save} />
        </TabPanel>
      </Tabs>
    </BotDialog>
  );
}

interface CredentialsFormProps {
  form: FeishuForm;
  onChange(form: FeishuForm): void;
  action: Action;
  save(): Promise<void>;
}

function CredentialsForm({ form, onChange, action, save }: CredentialsFormProps) {
  const t = useT();
  const id = useId();
  const [showsSecret, setShowsSecret] = useState(false);
  const [outcome, setOutcome] = useState<'saved' | 'testOk'>();
  useEffect(() => {
    if (outcome !== 'saved') return;
    const timer = setTimeout(() => setOutcome(undefined), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [outcome]);

  function edit(change: Partial<FeishuForm>): void {
    setOutcome(undefined);
    onChange({ ...form, ...change });
  }

  function attempt(name: 'saved' | 'testOk', work: () => Promise<unknown>): void {
    setOutcome(undefined);
    void action.run(name, () => work().then(() => setOutcome(name)));
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    attempt('saved', save);
  }

  const domains = [
    { value: 'feishu', label: t('im.domainFeishu') },
    { value: 'lark', label: 'Lark' },
  ] as const;
  return (
    <form className="grid grid-cols-[auto_1fr] items-center gap-3" onSubmit={submit}>
      <span>{t('im.domain')}</span>
      <ChoicePills
        label={t('im.domain')}
        choices={domains}
        value={form.domain}
        onChange={(domain) => edit({ domain })}
      />
      <label htmlFor={`${id}-app`}>{t('im.appId')}</label>
      <Input
        id={`${id}-app`}
        placeholder="cli_…"
        spellCheck={false}
        value={form.appId}
        onChange={({ target }) => edit({ appId: target.value })}
      />
      <label htmlFor={`${id}-secret`}>{t('im.appSecret')}</label>
      <div className="flex items-center gap-1">
        <Input
          id={`${id}-secret`}
          className="min-w-0 flex-1"
          type={showsSecret ? 'text' : 'password'}
          autoComplete="off"
          spellCheck={false}
          placeholder={form.hasSecret ? SECRET_PLACEHOLDER : ''}
          value={form.secret}
          onChange={({ target }) => edit({ secret: target.value })}
        />
        <IconButton
          icon={showsSecret ? EyeOff : Eye}
          label={t(showsSecret ? 'im.hideSecret' : 'im.showSecret')}
          disabled={!form.secret}
          onClick={() => setShowsSecret(!showsSecret)}
        />
      </div>
      <div className="col-span-2 flex items-center gap-2">
        <p role="status" className="flex-1 text-done-text">
          {outcome && t(`im.${outcome}`)}
        </p>
        <Button
          isBusy={action.busy === 'testOk'}
          onClick={() => attempt('testOk', () => testForm(form))}
        >
          {t('im.test')}
        </Button>
        <Button type="submit" isBusy={action.busy === 'saved'}>
          {t('im.save')}
        </Button>
      </div>
    </form>
  );
}
