// The bar that tells a visitor that this is a shared app, and where to report it.
import { escapeHtml } from '../../../contracts/escape-html.ts';
import type { ShareModeAlias } from '../../../contracts/ipc/share.ts';

type ShareBannerLang = 'zh' | 'en';

const BANNER_ID = '__kivostrell-share-banner';

const texts = {
  zh: {
    body: '您正在通过分享链接使用此应用。只有应用与所有访客共享的内容会保留，其他输入会随此标签页关闭而消失。部分功能可能不可用。',
    readonly: '您正在通过分享链接查看此应用，您的输入不会保存。部分功能可能不可用。',
    close: '关闭提示',
    report: '举报此分享',
  },
  en: {
    body: 'You opened this app through a share link. Only what it shares with all visitors is kept; anything else you enter is gone when you close this tab. Some features may be missing.',
    readonly:
      'You opened this app through a share link. Nothing that you enter is saved. Some features may be missing.',
    close: 'Dismiss',
    report: 'Report this share',
  },
};

const barStyle =
  'position:absolute;top:0;left:0;right:0;display:flex;align-items:center;' +
  'justify-content:center;gap:12px;padding:4px 36px 4px 12px;background:rgb(255,249,230);' +
  'color:#4a3b00;font:12px/1.4 system-ui,sans-serif;border-bottom:1px solid rgba(0,0,0,.1)';
const linkStyle = 'flex:none;font-size:11px;color:#6b5a1a;text-decoration:underline';
const closeStyle =
  'position:absolute;right:6px;top:50%;transform:translateY(-50%);width:24px;height:24px;' +
  'margin:0;min-height:0;padding:0;border:0;background:none;color:inherit;font:16px/1 system-ui;cursor:pointer';

/** Follows the rule of the page's other messages: who reads neither language rather knows English. */
export function pickShareBannerLang(acceptLanguage = ''): ShareBannerLang {
  return /^\s*(zh|$)/i.test(acceptLanguage) ? 'zh' : 'en';
}

export function renderShareBanner(
  lang: ShareBannerLang,
  { abuseEmail, client }: { abuseEmail: string; client: { shareMode: ShareModeAlias } },
): string {
  const { body, readonly, close, report } = texts[lang];
  const subject = encodeURIComponent('[abuse-report] KivoStrell share');
  const address = `mailto:${escapeHtml(abuseEmail)}?subject=${subject}`;
  return `
<!-- KivoStrell share-tunnel: feature-availability banner -->
<div id="${BANNER_ID}" role="status" aria-live="polite" style="${barStyle}">
  <span>${client.shareMode === 'readonly' ? readonly : body}</span>
  <a id="${BANNER_ID}-report" href="${address}" target="_blank" rel="noopener noreferrer" style="${linkStyle}">${report}</a>
  <button id="${BANNER_ID}-close" type="button" aria-label="${close}" style="${closeStyle}">×</button>
</div>
<script>(${placeBanner})('${BANNER_ID}');</script>
`;
}

/** Runs in the page. The bar goes above the app, which moves down, and covers nothing of it. */
function placeBanner(id: string): void {
  const key = '__kivostrell_share_banner_v1';
  const bar = document.getElementById(id);
  const { documentElement: root, body } = document;
  if (!bar) return;
  // Links to other apps may have the same storage, and this text may say something else.
  const text = bar.querySelector('span')?.textContent ?? '';
  const moved: HTMLElement[] = [];
  const movePage = () => {
    const height = bar.isConnected ? bar.offsetHeight : 0;
    for (const header of moved.splice(0)) header.style.marginTop = '';
    Object.assign(root.style, { boxSizing: 'border-box', paddingTop: `${height}px` });
    // The end of a page that fills the window and cannot scroll would be out of reach.
    body.style.maxHeight = '';
    const canScroll = ![root, body].some((one) => getComputedStyle(one).overflowY === 'hidden');
    if (height > 0 && !canScroll) body.style.maxHeight = `calc(100vh - ${height}px)`;
    // A fixed header would lie over the bar.
    let over = height > 0 ? document.elementFromPoint(innerWidth / 2, 1) : null;
    while (over && over !== body && getComputedStyle(over).position !== 'fixed') {
      over = over.parentElement;
    }
    if (!(over instanceof HTMLElement) || over === body) return;
    over.style.marginTop = `${height}px`;
    moved.push(over);
  };
  root.insertBefore(bar, body);
  new ResizeObserver(movePage).observe(bar);
  movePage();
  try {
    document.getElementById(`${id}-close`)?.addEventListener('click', () => {
      bar.remove();
      movePage();
      try {
        localStorage.setItem(key, text);
      } catch {
        // The bar comes back with the next load.
      }
    });
    if (localStorage.getItem(key) === text) bar.remove();
    movePage();
  } catch {
    // The page may not use local storage.
  }
}
