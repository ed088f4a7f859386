import { Button, Dialog, Input } from '@kivostrell/ui';
import { type FormEvent, useId } from 'react';
import { useT } from '../../store/translate.ts';
import { Field } from '../onboarding/Field.tsx';
import { DeviceList } from './DeviceList.tsx';
import { errToMessage, type PhoneLogin, usePhoneLogin } from './use-phone-login.ts';

/** Mount it to open it. By the time of `onSuccess`, the official channel is the live route. */
export function OfficialLoginDialog(props: { onClose(): void; onSuccess(): void }) {
  const t = useT();
  const formId = useId();
  const login = usePhoneLogin(props.onSuccess);
  const { step, cooldown, isBusy, problem } = login;
  const sendLabel =
    cooldown > 0 ? t('official.resendIn', { seconds: cooldown }) : t('official.sendCode');
  const descriptions = {
    phone: t('official.phoneStep'),
    code: t('official.codeStep', { phone: login.phone.trim() }),
    devicecap: t('official.deviceCap'),
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // React would bubble the event through the portal, into the setup screen's own form.
    event.stopPropagation();
    void (step === 'phone' ? login.sendCode() : login.verify());
  };
  return (
    <Dialog
      open
      size="sm"
      title={t('official.loginTitle')}
      description={descriptions[step]}
      closeLabel={t('shell.close')}
      onClose={props.onClose}
      actions={
        <>
          {step !== 'phone' && <Button onClick={login.backToPhone}>{t('official.back')}</Button>}
          {step === 'code' && (
            <Button disabled={cooldown > 0} onClick={login.sendCode}>
              {sendLabel}
            </Button>
          )}
          {step !== 'devicecap' && (
            <Button
              type="submit"
              form={formId}
              tone="primary"
              isBusy={isBusy}
              disabled={step === 'phone' && cooldown > 0}
            >
              {step === 'phone' ? sendLabel : t('official.login')}
            </Button>
          )}
        </>
      }
    >
      <form id={formId} noValidate className="flex flex-col gap-4" onSubmit={submit}>
        {step === 'devicecap' ? (
          <DeviceList devices={login.boundDevices} />
        ) : (
          <LoginFields key={step} login={login} />
        )}
        {problem && (
          <p role="alert" className="text-danger-text">
            {errToMessage(problem, t)}
          </p>
        )}
      </form>
    </Dialog>
  );
}

function LoginFields({ login }: { login: PhoneLogin }) {
  const t = useT();
  const isPhoneStep = login.step === 'phone';
  const field = isPhoneStep ? 'phone' : 'code';
  return (
    <>
      <Field label={t(`official.${field}`)}>
        {(id) => (
          <Input
            id={id}
            autoFocus
            inputMode={isPhoneStep ? 'tel' : 'numeric'}
            autoComplete={isPhoneStep ? 'tel' : 'one-time-code'}
            value={login[field]}
            onChange={(event) => login.edit({ [field]: event.target.value })}
          />
        )}
      </Field>
      {login.captcha.enabled && (isPhoneStep || login.cooldown <= 0) && (
        <Field label={t('official.captcha')}>
          {(id) => (
            <div className="flex gap-2">
              <Input
                id={id}
                autoComplete="off"
                value={login.answer}
                onChange={(event) => login.edit({ answer: event.target.value })}
              />
              <Button tone="plain" className="shrink-0" onClick={login.refreshCaptcha}>
                <img
                  src={login.captcha.image}
                  alt={t('official.newCaptcha')}
                  className="h-9 w-28 rounded-lg border border-line bg-white object-contain"
                />
              </Button>
            </div>
          )}
        </Field>
      )}
    </>
  );
}
