// Adds to a shared page what it needs to run outside the desktop.
import { TagReader } from '../../../contracts/markup/tags.ts';
import { stripReservedIdentifiers } from '../../../contracts/page-runtime/reserved-identifiers.ts';
import { generateRuntimeScriptBlock } from '../../../contracts/page-runtime/state-runtime.ts';
import {
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../../contracts/theme/style-blocks.ts';
import { buildStayOnPageScript } from '../../app-content/network-policy.ts';
import { pickShareBannerLang, renderShareBanner } from './banner.ts';
import { type RpcClientConfig, renderRpcClientScript } from './rpc-client.ts';
import { renderSdkStub } from './sdk-stub.ts';
import { renderSharedLibScripts } from './shared-libs.ts';

export interface VisitorPage {
  client: RpcClientConfig;
  /** The manifest's `shared_libs`, unvalidated. */
  sharedLibs: unknown;
  /** The style element with the app's own colour. */
  accentStyle: string;
  /** The app may not use the network, so its links must not lead out either. */
  isOffline: boolean;
  acceptLanguage: string | undefined;
  abuseEmail: string;
}

// The order matters: the state runtime saves through the client, and the stub only fills gaps.
const headScripts = [
  renderRpcClientScript(),
  '<!-- KivoStrell share-tunnel: QV Runtime SDK (state mgmt + storage polyfill) -->',
  generateRuntimeScriptBlock(),
  renderSdkStub(),
  generateThemeStyleBlock(),
  generateToolkitStyleBlock(),
].join('\n  ');

/** A block whose anchor the page lacks is left out. */
export function injectVisitorScripts(source: string, page: VisitorPage): string {
  const html = stripReservedIdentifiers(source);
  const renderers: Record<string, () => string> = {
    head: () =>
      `${page.isOffline ? buildStayOnPageScript({}) : ''}${renderConfig(page.client)}\n  ${headScripts}${page.accentStyle}\n`,
    '/head': () => renderSharedLibScripts(page.sharedLibs),
    '/body': () => renderShareBanner(pickShareBannerLang(page.acceptLanguage), page),
  };
  let result = '';
  let copiedTo = 0;
  for (const { anchor, position } of findAnchors(html, Object.keys(renderers))) {
    result += html.slice(copiedTo, position) + renderers[anchor]?.();
    copiedTo = position;
  }
  return result + html.slice(copiedTo);
}

function renderConfig(config: RpcClientConfig): string {
  const json = JSON.stringify(config).replaceAll('<', '\\u003c');
  const label = '<!-- KivoStrell share-tunnel: inline RPC client configuration -->';
  return `\n  ${label}\n  <script>window.__KIVOSTRELL_SHARE_RPC = ${json};</script>`;
}

/** The first of each tag, in page order: behind a start tag, or before an end tag. */
function* findAnchors(html: string, anchors: string[]) {
  const missing = new Set(anchors);
  const reader = new TagReader(html, { skipsComments: true });
  for (let tag = reader.next(); tag && missing.size > 0; tag = reader.next()) {
    const anchor = tag.isClosing ? `/${tag.name}` : tag.name;
    if (missing.delete(anchor)) yield { anchor, position: tag.isClosing ? tag.start : tag.end };
    // These hold text, whatever in it looks like a tag.
    if (['script', 'style', 'textarea', 'title'].includes(anchor)) reader.skipRawText(anchor);
  }
}
