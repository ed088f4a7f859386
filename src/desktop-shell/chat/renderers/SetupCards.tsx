// Cards for the steps of a setup. They are not stored, so they are gone after a restart.
import { Button, IconButton, Spinner } from '@kivostrell/ui';
import { Check, Copy, ShieldCheck } from 'lucide-react';
import { useT } from '../../../store/translate.ts';
import { openInBrowser } from '../../open-in-browser.ts';
import type { CardProps } from '../cards.ts';
import { useCopy } from '../use-copy.ts';

const installScriptUrl =
  import.meta.env.VITE_SETUP_SCRIPT_URL ?? 'https://setup.kivostrell.example/install.sh';
const cobbeltUrl = import.meta.env.VITE_COBBELT_URL ?? 'https://cobbelt.example/';

export function SetupApiKeyDoneBubble() {
  const t = useT();
  return (
    <p className="flex items-center gap-2">
      <Check className="text-done-text" />
      {t('setupCards.keySaved')}
    </p>
  );
}

export function SetupConfiguringBubble({ data }: CardProps) {
  const t = useT();
  return (
    <p className="flex items-center gap-2">
      <Spinner className="text-accent" />
      {t('setupCards.configuring', { detail: data })}
    </p>
  );
}

/** The code comes from a message, so it must stay one word in the user's shell. */
export function installCommand(code: string): string {
  const word = /^[\w.-]+$/.test(code) ? code : `'${code.replaceAll("'", "'\\''")}'`;
  return `bash -c "$(curl -fsSL ${installScriptUrl})" -- ${word}`;
}

export function SetupInstallBubble({ data }: CardProps) {
  const t = useT();
  const [isCopied, copy] = useCopy(2_000);
  const command = installCommand(data);
  return (
    <div className="notice-card items-stretch" data-tone="neutral">
      <p className="notice-title">{t('setupCards.installTitle')}</p>
      <p>{t('setupCards.installText')}</p>
      <div className="flex items-center gap-2 rounded-lg bg-primary/5 py-1 pr-1 pl-3">
        <code className="min-w-0 flex-1 font-mono text-xs wrap-anywhere">{command}</code>
        <IconButton
          icon={isCopied ? Check : Copy}
          label={t('setupCards.copy')}
          onClick={() => void copy(command)}
        />
      </div>
      <p className="notice-detail">{t('setupCards.installFooter')}</p>
    </div>
  );
}

export function SetupSuccessBubble() {
  const t = useT();
  return (
    <div className="notice-card" data-tone="neutral">
      <p className="notice-title text-done-text">{t('setupCards.successTitle')}</p>
      <p>{t('setupCards.successText')}</p>
    </div>
  );
}

export function CobbeltSetupBubble() {
  const t = useT();
  return (
    <div className="notice-card" data-tone="neutral">
      <p className="notice-title">{t('setupCards.cobbeltTitle')}</p>
      <p>{t('setupCards.cobbeltText')}</p>
      <p className="notice-detail">{t('setupCards.cobbeltDownloadNote')}</p>
      <p className="flex items-center gap-2 rounded-lg bg-done/10 px-3 py-2 text-xs">
        <ShieldCheck className="text-done-text" />
        {t('setupCards.cobbeltSafetyNote')}
      </p>
      <p className="notice-detail">{t('setupCards.cobbeltPairHint')}</p>
      <Button tone="primary" onClick={() => openInBrowser(cobbeltUrl)}>
        {t('setupCards.cobbeltDownload')}
      </Button>
    </div>
  );
}
