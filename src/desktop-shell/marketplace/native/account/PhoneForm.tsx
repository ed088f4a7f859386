import { Button } from '@kivostrell/ui';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import type { ServiceFailure } from '../../../../../contracts/ipc/marketplace.ts';
import { USERNAME_RE } from '../../../../../contracts/marketplace/records.ts';
import { askMarketplace } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { Field, Form } from '../Field.tsx';
import { CodeField, ConfirmRow, onEnter } from './CodeFields.tsx';
import { smsErrToMessage } from './sms-errors.ts';
import type { CodeFlow } from './use-code-flow.ts';

interface PhoneFormProps {
  flow: CodeFlow;
  /** Each time the form comes into view, it fetches a new captcha. */
  isShown: boolean;
  onVerified(): void;
  /** Further buttons. */
  children?: ReactNode;
}

export function PhoneForm({ flow, isShown, onVerified, children }: PhoneFormProps) {
  const t = useT();
  const captcha = useCaptcha(isShown);
  /** Undefined until the service asks for the name of a new account. */
  const [username, setUsername] = useState<string>();
  const phone = flow.recipient.trim();

  async function send() {
    if (!flow.canSend) return;
    const answer = captcha.answer.trim() || undefined;
    if (captcha.challenge && !answer)
      return flow.update({ error: t('marketAccount.captchaRequired') });
    flow.beginSend();
    const reply: { ok: true } | ServiceFailure = await askMarketplace((api) =>
      api.marketplaceAuthSendSms?.(phone, captcha.challenge?.id, answer),
    );
    if (reply.ok) return flow.sent(t('marketAccount.smsCodeSent'));
    if (reply.code === 'CAPTCHA_FAILED') void captcha.refresh();
    flow.notSent(smsErrToMessage(reply, t));
  }

  async function verify() {
    if (!flow.canVerify) return;
    const name = username?.trim();
    if (name !== undefined && !USERNAME_RE.test(name)) {
      return flow.update({ error: t('marketAccount.usernameInvalid') });
    }
    flow.beginVerify();
    const reply: { ok: true } | ServiceFailure = await askMarketplace((api) =>
      api.marketplaceAuthVerifySms?.(phone, flow.code.trim(), name),
    );
    if (!reply.ok) {
      if (reply.code === 'E_USERNAME_REQUIRED') setUsername(username ?? '');
      return flow.notVerified(smsErrToMessage(reply, t));
    }
    flow.verified(t('marketAccount.smsLoginSuccess'));
    setUsername(undefined);
    onVerified();
  }

  return (
    <Form onSubmit={verify}>
      <Field
        type="tel"
        label={t('marketAccount.phoneLabel')}
        help={t('marketAccount.phoneHelp')}
        placeholder={t('marketAccount.phonePlaceholder')}
        value={flow.recipient}
        onChange={(recipient) => flow.update({ recipient })}
        onKeyDown={onEnter(send)}
      />
      {captcha.challenge && (
        <Field
          label={t('marketAccount.captchaLabel')}
          placeholder={t('marketAccount.captchaPlaceholder')}
          inputMode="numeric"
          value={captcha.answer}
          onChange={captcha.setAnswer}
          onKeyDown={onEnter(send)}
        >
          <Button
            tone="plain"
            title={t('marketAccount.captchaRefresh')}
            className="shrink-0 rounded-[10px]"
            onClick={captcha.refresh}
          >
            <img
              src={captcha.challenge.image}
              alt={t('marketAccount.captchaRefresh')}
              className="h-9.5 rounded-[10px] bg-white"
            />
          </Button>
        </Field>
      )}
      <CodeField flow={flow} onSend={send} />
      {username !== undefined && (
        <Field
          autoFocus
          label={t('marketAccount.usernameLabel')}
          help={t('marketAccount.usernameHelp')}
          placeholder={t('marketAccount.usernamePlaceholder')}
          value={username}
          onChange={setUsername}
        />
      )}
      <ConfirmRow flow={flow} label={t('marketAccount.signIn')}>
        {children}
      </ConfirmRow>
    </Form>
  );
}

function useCaptcha(isShown: boolean) {
  const [challenge, setChallenge] = useState<{ id: string; image: string }>();
  const [answer, setAnswer] = useState('');
  const refresh = useCallback(async () => {
    setAnswer('');
    const reply = await askMarketplace((api) => api.marketplaceAuthCaptcha?.());
    const { captchaId: id, image } = reply.ok && reply.enabled ? reply : {};
    setChallenge(id && image ? { id, image } : undefined);
  }, []);
  useEffect(() => {
    if (isShown) void refresh();
  }, [isShown, refresh]);
  return { challenge, answer, setAnswer, refresh };
}
