// Installs an app's components before its page loads. A new view shows the progress meanwhile.
import { callSource } from '@kivostrell/desktop-runtime';
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { chooseLocale } from '../../../contracts/texts/choose-locale.ts';
import { createTranslator, defineTexts, type Locale } from '../../../contracts/texts/translator.ts';
import { networkRightsOf } from '../../app-content/network-policy.ts';
import { type AppManifest, resolveServedFolder } from '../../app-content/served-folder.ts';
import { nameOfApp } from '../../app-home/app-name.ts';
import { getUserDataDir } from '../../core/paths.ts';
import type { AppContext } from '../app-contexts.ts';
import { PAGE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { buildBuiltInPage } from './built-in-page.ts';
import type { ComponentProgress } from './component-installer.ts';

/** What the loading page shows. */
interface ProgressDisplay {
  phase: string;
  size?: string;
  label?: string;
  percent?: number;
  /** Switches the page to its failure state. */
  failureTitle?: string;
}

const components = defineTexts({
  title: { en: 'Preparing {app}', zh: '正在准备 {app}' },
  checkingCache: { en: 'Looking for a local copy…', zh: '正在检查本地缓存…' },
  note: {
    en: 'The app needs components, which are downloaded only once.',
    zh: '首次使用需要下载组件，之后从本机缓存加载',
  },
  failed: { en: 'The components could not be installed', zh: '组件安装失败' },
  downloaded: { en: '{size} MB downloaded', zh: '已下载 {size} MB' },
  manifest: { en: 'Requesting information…', zh: '正在获取组件信息…' },
  cached: { en: 'A local copy is available', zh: '本地缓存可用' },
  download: { en: 'Downloading…', zh: '正在下载组件…' },
  verify: { en: 'Verifying the files…', zh: '正在校验文件完整性…' },
  verifyLabel: { en: 'Verifying', zh: '校验中' },
  extract: { en: 'Unpacking the components…', zh: '正在解压组件…' },
  extractLabel: { en: 'Unpacking', zh: '解压中' },
  validate: { en: 'Checking the unpacked files…', zh: '正在验证组件文件…' },
  ready: { en: 'Ready', zh: '组件就绪' },
});
const translatorFor = (locale: Locale) => createTranslator({ components }, () => locale);
type Translate = ReturnType<typeof translatorFor>;

const styles = `
.spinner { display: inline-block; width: 28px; height: 28px; border: 3px solid #272b33;
  border-top-color: #e8eaed; border-radius: 50%; animation: spin 1s linear infinite }
@keyframes spin { to { rotate: 1turn } }
progress { width: 100%; accent-color: #e8eaed }
.failed .spinner { display: none }
.failed h1, .failed #label, .failed progress { color: #ff6b6b; accent-color: #ff6b6b }`;

export async function installComponents(
  { appId, page }: AppViewEntry,
  manifest: AppManifest | undefined,
  { isNewView, locale }: Pick<AppContext, 'locale'> & { isNewView: boolean },
): Promise<void> {
  const language = chooseLocale(null, [locale]);
  const t = translatorFor(language);
  if (isNewView) {
    const loading = page.loadHtml(buildLoadingPage(nameOfApp(appId, language), language));
    await withTimeout(loading, PAGE_TIMEOUT_MS, 'loadURL').catch(() => {});
  }
  const show = (display: ProgressDisplay) =>
    void page.run(callSource(showProgress, display)).catch(() => {});
  const gone = new AbortController();
  const stopWatching = page.on('destroyed', () => gone.abort(new Error('The app was closed')));
  try {
    const { ensureManifestComponents } = await import('./component-installer.ts');
    await ensureManifestComponents(manifest, {
      userDataPath: getUserDataDir(),
      network: networkRightsOf(appId, resolveServedFolder(appId)),
      signal: gone.signal,
      onProgress: (progress) => show(describeProgress(progress, t)),
    });
  } catch (error) {
    const phase = messageOf(error) || 'Unknown error';
    show({ failureTitle: t('components.failed'), phase, label: '✕', percent: 100 });
    throw error;
  } finally {
    stopWatching();
  }
}

function describeProgress(progress: ComponentProgress, t: Translate): ProgressDisplay {
  const { receivedBytes, totalBytes, percent } = progress;
  const { phase } = progress;
  const isDone = phase === 'cached' || phase === 'ready';
  const display: ProgressDisplay = {
    phase: t(`components.${phase}`),
    ...(isDone && { label: '✓', percent: 100 }),
    ...((phase === 'verify' || phase === 'extract') && { label: t(`components.${phase}Label`) }),
  };
  if (receivedBytes === undefined) return display;
  const megabytes = (bytes: number) => (bytes / 2 ** 20).toFixed(1);
  const size = totalBytes
    ? `${megabytes(receivedBytes)} / ${megabytes(totalBytes)} MB`
    : t('components.downloaded', { size: megabytes(receivedBytes) });
  return { ...display, size, percent, label: percent === undefined ? '' : `${percent}%` };
}

function buildLoadingPage(app: string, locale: Locale): string {
  const t = translatorFor(locale);
  const title = t('components.title', { app });
  return buildBuiltInPage({
    language: toEngineLocale(locale),
    title,
    styles,
    body: `<div id="component-progress"><div class="spinner"></div><h1>${escapeHtml(title)}</h1>
<p id="phase" role="status">${t('components.checkingCache')}</p><p id="size"></p>
<progress max="100" value="0" aria-labelledby="phase"></progress><p id="label"></p>
<p class="note">${t('components.note')}</p></div>`,
  });
}

/** Runs in the view; does nothing unless that shows the loading page. */
function showProgress(display: ProgressDisplay): void {
  const root = location.protocol === 'data:' && document.getElementById('component-progress');
  if (!root) return;
  const setText = (selector: string, text = '') =>
    root.querySelector(selector)?.replaceChildren(text);
  setText('#phase', display.phase);
  setText('#size', display.size);
  setText('#label', display.label);
  root.querySelector('progress')?.setAttribute('value', String(display.percent ?? 0));
  root.classList.toggle('failed', Boolean(display.failureTitle));
  if (display.failureTitle) setText('h1', display.failureTitle);
}
