// Sets the model route without leaving the chat.
import { Button, Dialog, Input, Spinner, TabPanel, Tabs } from '@kivostrell/ui';
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useState } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { ensureEngine } from '../../../model-config/engine-start.ts';
import { findLiveConfigId, forgetRefusedKey } from '../../../model-config/live-saved-config.ts';
import { saveQuickRoute } from '../../../model-config/quick-config.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { t, useT } from '../../../store/translate.ts';
import { Field } from '../../onboarding/Field.tsx';
import { ModelSelect } from '../../onboarding/ModelSelect.tsx';
import { ProviderDropdown } from '../../onboarding/ProviderDropdown.tsx';
import { ProviderLogoRow } from '../../onboarding/ProviderLogoRow.tsx';
import { KIVOAGENT_KEY_MARKER } from '../chat-onboarding.ts';
import { useQuickConfig } from './use-quick-config.ts';

const CLOSE_DELAY_MS = 800;

export default function KivoAgentConfigDialog({ onClose }: { onClose(): void }) {
  const t = useT();
  const formId = useId();
  const config = useQuickConfig();
  const [status, setStatus] = useState<'idle' | 'saving' | 'saved'>('idle');
  const [error, setError] = useState('');
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (status !== 'saved') return;
    const timer = setTimeout(() => close(), CLOSE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [status]);

  const save = async () => {
    if (status !== 'idle') return;
    if (!config.route) return setError(t('modelSelector.needsProvider'));
    setStatus('saving');
    setError('');
    try {
      const earlierId = await findLiveConfigId();
      await saveQuickRoute(config.route);
      setStatus('saved');
      void ensureEngine().then((hasStarted) => {
        if (!hasStarted) return;
        confirmInChat();
        void forgetRefusedKey(earlierId);
      });
    } catch (failure) {
      setStatus('idle');
      setError(messageOf(failure));
    }
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={t('modelSelector.connect')}
      actions={
        <>
          <Button onClick={onClose}>{t('modelSelector.cancel')}</Button>
          <Button type="submit" form={formId} tone="primary" isBusy={status === 'saving'}>
            {status === 'saved' && <Check />}
            {t(status === 'saved' ? 'modelSelector.saved' : 'modelSelector.save')}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onChange={() => setError('')}
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <RouteFields config={config} />
        {error && (
          <p role="alert" className="mt-3 text-xs wrap-anywhere text-danger-text">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  );
}

function RouteFields({ config }: { config: ReturnType<typeof useQuickConfig> }) {
  const t = useT();
  const { form, change } = config;
  const keyField = (value: string, onChange: (key: string) => void) => (
    <Field label={t('setup.apiKey')}>
      {(id) => (
        <Input
          id={id}
          type="password"
          value={value}
          placeholder={config.hasStoredKey ? '••••••••' : 'sk-...'}
          autoComplete="off"
          className="font-mono"
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
  const modelField = (value: string, onChange: (model: string) => void) => (
    <Field
      label={t('setup.model')}
      beside={config.isFetching && <Spinner label={t('modelSelector.fetching')} />}
    >
      <ModelSelect value={value} choices={config.models} onChange={onChange} />
    </Field>
  );
  return (
    <Tabs
      label={t('modelSelector.mode')}
      tabs={[
        { value: 'direct', label: t('modelSelector.direct') },
        { value: 'proxy', label: t('modelSelector.proxy') },
      ]}
      value={form.mode}
      onChange={(mode) => change({ mode })}
    >
      <TabPanel value="direct" className="mt-4 flex flex-col gap-4">
        <Field
          label={t('setup.provider')}
          beside={
            form.autoDetected && (
              <span className="text-xs text-muted">{t('modelSelector.detected')}</span>
            )
          }
        >
          <ProviderDropdown
            value={form.selectedLabel}
            options={config.providers}
            onChange={config.selectProvider}
          />
        </Field>
        {keyField(form.apiKey, config.typeKey)}
        <ProviderLogoRow />
        {modelField(form.model, (model) => change({ model }))}
      </TabPanel>
      <TabPanel value="proxy" className="mt-4 flex flex-col gap-4">
        <Field label={t('modelSelector.baseUrl')}>
          {(id) => (
            <Input
              id={id}
              value={form.proxyBaseUrl}
              placeholder="https://relay.example/v1"
              spellCheck={false}
              onFocus={() => config.setTypingUrl(true)}
              onBlur={() => config.setTypingUrl(false)}
              onChange={(event) => change({ proxyBaseUrl: event.target.value })}
            />
          )}
        </Field>
        {keyField(form.proxyApiKey, (proxyApiKey) => change({ proxyApiKey }))}
        {modelField(form.proxyModel, (proxyModel) => change({ proxyModel }))}
      </TabPanel>
    </Tabs>
  );
}

/** Replaces the main chat's request for a model with a confirmation and the messaging tips. */
function confirmInChat(): void {
  const { getMessages, setMessages, addMessage } = useChatStore.getState();
  const kept = getMessages(MAIN_CHAT_BUCKET).filter(
    ({ content }) => content !== KIVOAGENT_KEY_MARKER,
  );
  setMessages(MAIN_CHAT_BUCKET, kept);
  const hasTips = kept.some(({ content }) => content.startsWith('<!--IM_TIPS:'));
  const tips = hasTips ? [] : ['<!--IM_TIPS:feishu-->', '<!--IM_TIPS:wechat-->'];
  for (const content of [t('modelSelector.configured'), ...tips]) {
    addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content });
  }
}
