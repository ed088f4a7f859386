// The steps of the phone login: request a code, verify it, store the token.
import { useCallback, useEffect, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useCatalogStore } from '../../model-config/catalog-store.ts';
import { getOfficialLoginBase, persistOfficialLogin } from '../../model-config/official-login.ts';
import { handleOfficialLogin } from '../../model-config/setup/index.ts';
import {
  type CaptchaResult,
  type OfficialApiErr,
  type OfficialDevice,
  officialGetCaptcha,
  officialSendCode,
  officialVerifyCode,
} from '../../official-channel/official-api.ts';
import type { PlainTextKey, Translate } from '../../texts/catalog.ts';

const RESEND_FALLBACK_SEC = 60;

/** Kept untranslated, so that it follows a change of language. */
export type LoginProblem = Pick<OfficialApiErr, 'code' | 'message'>;

const problemTexts: Record<string, PlainTextKey> = {
  INVALID_PHONE: 'official.invalidPhone',
  CAPTCHA_MISSING: 'official.captchaMissing',
  CAPTCHA_FAILED: 'official.captchaFailed',
  TOO_SOON: 'official.tooSoon',
  REGISTRATION_DISABLED: 'official.loginDisabled',
  CODE_INVALID: 'official.codeInvalid',
  CODE_EXHAUSTED: 'official.codeExhausted',
  NETWORK: 'official.networkError',
  TIMEOUT: 'official.networkError',
  NO_SERVICE: 'official.noService',
  NOT_STORED: 'official.saveError',
};

export function errToMessage({ code, message }: LoginProblem, t: Translate): string {
  const known = problemTexts[code];
  return known ? t(known) : t('official.serviceError', { reason: message || code });
}

export function usePhoneLogin(onSuccess: () => void) {
  const loginBase = useCatalogStore(getOfficialLoginBase);
  const [step, setStep] = useState<'phone' | 'code' | 'devicecap'>('phone');
  const [fields, setFields] = useState({ phone: '', code: '', answer: '' });
  const [captcha, setCaptcha] = useState<CaptchaResult>({ enabled: false });
  const [boundDevices, setBoundDevices] = useState<OfficialDevice[]>([]);
  const [problem, setProblem] = useState<LoginProblem>();
  const [isBusy, setBusy] = useState(false);
  const [cooldown, setCooldown] = useState(0);
  const edit = (patch: Partial<typeof fields>) => setFields((old) => ({ ...old, ...patch }));
  const phone = fields.phone.trim();

  const refreshCaptcha = useCallback(async () => {
    const result = await officialGetCaptcha(loginBase);
    if (!result.ok) return;
    setCaptcha(result.data);
    setFields((old) => ({ ...old, answer: '' }));
  }, [loginBase]);
  useEffect(() => void refreshCaptcha(), [refreshCaptcha]);

  useEffect(() => {
    if (cooldown <= 0) return;
    const timer = setTimeout(() => setCooldown(cooldown - 1), 1_000);
    return () => clearTimeout(timer);
  }, [cooldown]);

  async function sendCode(): Promise<LoginProblem | undefined> {
    const answer = fields.answer.trim();
    if (!phone) return { code: 'INVALID_PHONE' };
    if (captcha.enabled && !answer) return { code: 'CAPTCHA_MISSING' };
    const result = await officialSendCode(loginBase, phone, captcha.captchaId, answer);
    // A challenge is good for one request.
    if (captcha.enabled || (!result.ok && result.code === 'CAPTCHA_FAILED')) void refreshCaptcha();
    if (!result.ok && result.status !== 429) return result;
    const seconds = (result.ok ? result.data.ttlSec : result.retryAfterSec) ?? 0;
    setCooldown(seconds > 0 ? Math.ceil(seconds) : RESEND_FALLBACK_SEC);
    if (!result.ok) return { code: 'TOO_SOON' };
    setStep('code');
  }

  async function verify(): Promise<LoginProblem | undefined> {
    const code = fields.code.trim();
    if (!code) return { code: 'CODE_INVALID' };
    const identity = await desktopAPI()
      ?.getDeviceIdentity?.()
      .catch(() => undefined);
    if (!identity) return { code: 'NETWORK' };
    const { deviceId, hostname } = identity;
    const login = { phone, code, deviceId, ...(hostname && { deviceName: hostname }) };
    const result = await officialVerifyCode(loginBase, login);
    if (result.ok) return storeToken(result.data.token);
    if (result.status === 422 || result.code === 'DEVICE_CAP') {
      setBoundDevices(result.devices ?? []);
      setStep('devicecap');
      return;
    }
    if (result.code === 'CODE_EXHAUSTED') backToPhone();
    return result;
  }

  async function storeToken(jwt: string): Promise<LoginProblem | undefined> {
    if (!jwt) return { code: 'BAD_RESPONSE' };
    try {
      await persistOfficialLogin({ jwt });
    } catch (error) {
      console.warn('[official-channel] login not stored:', error);
      return { code: 'NOT_STORED' };
    }
    handleOfficialLogin();
    onSuccess();
  }

  function backToPhone(): void {
    setStep('phone');
    setProblem(undefined);
    edit({ code: '' });
  }

  async function attempt(request: () => Promise<LoginProblem | undefined>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    setProblem(undefined);
    setProblem(await request());
    setBusy(false);
  }

  return {
    ...fields,
    step,
    captcha,
    boundDevices,
    problem,
    isBusy,
    cooldown,
    edit,
    refreshCaptcha,
    backToPhone,
    sendCode: () => cooldown <= 0 && attempt(sendCode),
    verify: () => attempt(verify),
  };
}

export type PhoneLogin = ReturnType<typeof usePhoneLogin>;
