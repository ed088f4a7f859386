import { callSource } from '@kivostrell/desktop-runtime';
import { toWebAddress } from '@kivostrell/desktop-runtime/addresses';
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { chooseLocale } from '../../../contracts/texts/choose-locale.ts';
import { createTranslator, defineTexts } from '../../../contracts/texts/translator.ts';
import { APP_CONTENT_SCHEMES } from '../../app-content/schemes.ts';
import { buildBuiltInPage } from './built-in-page.ts';

const errorTexts = defineTexts({
  title: { en: 'App could not be opened', zh: '应用暂时无法打开' },
  explanation: {
    en: 'This usually means the app page failed to load or the runtime hit a temporary issue. KivoStrell does not need to restart.',
    zh: '这通常是应用页面加载失败或运行环境短暂异常，不需要重启 KivoStrell。',
  },
  reload: { en: 'Reload', zh: '重新加载' },
  advice: {
    en: 'If it still fails, try again later or ask KivoAgent to inspect this app.',
    zh: '如果仍然失败，可以稍后再试，或让 KivoAgent 帮你检查这个应用。',
  },
  reloading: { en: 'Reloading...', zh: '正在重新加载...' },
  reloadFailed: {
    en: 'Reload did not finish. You can try again.',
    zh: '重载没有成功，可以再点一次。',
  },
});

const styles = `
.icon { display: inline-grid; place-items: center; width: 44px; height: 56px; font-size: 18px;
  border: 2px solid #969ca8; border-radius: 6px 16px 6px 6px; color: #b4b9c2 }
button { margin: 12px 0; padding: 8px 24px; border: 0; border-radius: 8px; font: inherit;
  font-weight: 600; background: #e8eaed; color: #0b0d10; cursor: pointer }
button:disabled { opacity: .6; cursor: default }
button:focus-visible { outline: 2px solid #e8eaed; outline-offset: 2px }
.detail { margin: 16px 0 0; padding-top: 16px; border-top: 1px solid #272b33 }`;

/** Takes the place of an app page that failed to load. `target` is the address that failed. */
export function buildAppLoadErrorPage(failure: {
  appId: string;
  target: string;
  message: string;
  locale?: string;
}): string {
  const locale = chooseLocale(null, [failure.locale]);
  const t = createTranslator({ error: errorTexts }, () => locale);
  const script = callSource(
    connectReloadButton,
    encodeURI(toWebAddress(failure.target, APP_CONTENT_SCHEMES)),
    t('error.reloading'),
    t('error.reloadFailed'),
  );
  return buildBuiltInPage({
    language: toEngineLocale(locale),
    title: t('error.title'),
    styles,
    body: `<div class="icon" aria-hidden="true">:(</div>
<h1>${t('error.title')}</h1><p>${t('error.explanation')}</p>
<button type="button">${t('error.reload')}</button>
<p class="note" role="status">${t('error.advice')}</p>
<p class="note detail"><code>${escapeHtml(failure.appId)}</code><br>${escapeHtml(failure.message)}</p>
<script>${script}</script>`,
  });
}

/** Runs in the error page. */
function connectReloadButton(target: string, reloadingText: string, failedText: string): void {
  const button = document.querySelector('button') as HTMLButtonElement;
  const status = document.querySelector('[role=status]') as HTMLElement;
  const { kivostrell } = window as {
    kivostrell?: { reloadApp?(): Promise<{ ok: boolean; error?: string } | undefined> };
  };
  button.addEventListener('click', async () => {
    button.disabled = true;
    status.textContent = reloadingText;
    try {
      if (!kivostrell?.reloadApp) throw new Error('reload bridge unavailable');
      const reply = await kivostrell.reloadApp();
      if (reply?.ok === false) throw new Error(reply.error || 'reload failed');
    } catch (error) {
      console.warn('[kivostrell:error-page] reload bridge failed:', error);
      try {
        location.assign(target);
      } catch {
        button.disabled = false;
        status.textContent = failedText;
      }
    }
  });
}
