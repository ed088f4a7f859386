import { announceDialogs, DIALOG_PATH } from '../announce-dialogs.ts';
import { afterPage } from '../compositor/after-page.ts';
import { watchKeys } from '../compositor/watch-keys.ts';
import type { Bridge, BridgeWorld } from '../interface.ts';
import { confineCookies } from '../server/confine-cookies.ts';
import { SIBLING_FOLDER, useSiblingPaths } from '../server/sibling-path.ts';
import { type BridgeConfig, openBridge } from './bridge-script.ts';
import { watchPage } from './watch-page.ts';
import { linkWorlds } from './world-link.ts';

export interface PageScripts {
  /** For the page's own world; it must be installed first. */
  page: string;
  /** For the world of the bridge scripts. */
  bridge: string;
}

/** The scripts that run in each new document of a page before the page's own. */
export function pageScripts(
  bridges: readonly Bridge[],
  secret: string,
  config: BridgeConfig,
): PageScripts {
  const started = bridges.map(({ source, subFrames }) => ({
    subFrames: subFrames ?? [],
    text: `(bridge) => { ${source}\n}`,
  }));
  const list = started.map((one) => `[${JSON.stringify(one.subFrames)}, ${one.text}]`);
  return {
    page: `(${linkWorlds})(${JSON.stringify(secret)}, false);
${callSource(confineCookies, config.ownDomains)};
if (${JSON.stringify(config.ownDomains)}.some((domain) => location.host.endsWith('.' + domain))) {
  (${announceDialogs})(${JSON.stringify(DIALOG_PATH)});
  (${useSiblingPaths})(${JSON.stringify(config.ownDomains.map((domain) => domain.split('.')[0]))}, ${JSON.stringify(SIBLING_FOLDER)});
}
if (window === top) {
${bridges.flatMap(({ pageSource }) => pageSource ?? []).join(';\n')}
}`,
    bridge: `{
const link = (${linkWorlds})(${JSON.stringify(secret)}, true);
(${runBridges})(${JSON.stringify(config)}, link, ${openBridge}, ${watchPage}, ${watchKeys}, ${afterPage}, [${list.join(',\n')}]);
}`,
  };
}

/** Starts the bridge scripts that apply to this frame. Runs in the page. */
function runBridges(
  config: BridgeConfig,
  link: Parameters<typeof openBridge>[1],
  open: typeof openBridge,
  watch: typeof watchPage,
  keys: typeof watchKeys,
  after: typeof afterPage,
  bridges: [subFrames: string[], run: (bridge: BridgeWorld) => void][],
): void {
  const host = config.ownDomains.find((domain) => location.host.endsWith(`.${domain}`));
  const scheme = host?.slice(0, host.lastIndexOf('.'));
  const names = location.host.slice(0, -(host?.length ?? 0) - 1).split('.');
  const name = names.pop();
  // Only hosts with per-folder origins have a subdomain; any other subdomain is a foreign origin.
  const isApart = config.hostsApart.includes(`${name}.${host}`);
  const isOwn = names.length === (isApart ? 1 : 0);
  const address = scheme && isOwn ? `${scheme}://${name}${location.pathname}` : location.href;
  const mine = bridges.filter(([subFrames]) => window === top || subFrames.includes(address));
  let onNotice: (detail: unknown) => void = () => {};
  const { notice, ...bridge } = open(config, link, {
    address,
    isBridged: mine.length > 0,
    onNotice: (detail) => onNotice(detail),
  });
  onNotice = watch(notice, keys, after, isApart) as typeof onNotice;
  for (const [, run] of mine) {
    try {
      run(bridge);
    } catch (error) {
      const { message, stack } = error instanceof Error ? error : new Error(String(error));
      notice('bridge-failed', { message, stack });
    }
  }
}

/** The source of a bridge script. `script` must be self-contained, and `data` must be JSON. */
export function bridgeSource<Data>(
  script: (bridge: BridgeWorld, data: Data) => void,
  data: Data,
): string {
  return `(${script})(bridge, ${JSON.stringify(data) ?? 'undefined'});`;
}

/** The source of a call, for `page.run`. `script` must be self-contained, and `args` must be JSON. */
export function callSource<Args extends unknown[]>(
  script: (...args: Args) => unknown,
  ...args: Args
): string {
  return `(${script})(${args.map((arg) => JSON.stringify(arg) ?? 'undefined').join(', ')})`;
}
