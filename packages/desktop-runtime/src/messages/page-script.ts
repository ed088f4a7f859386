import type { Bridge } from '../interface.ts';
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
  const started = bridges.map(
    ({ source, subFrames = [] }) => `if (mayRun(${JSON.stringify(subFrames)})) {
  try { (function (bridge) { ${source}\n})(bridge); }
  catch (error) { core.notice('bridge-failed', { message: String(error?.message ?? error), stack: error?.stack }); }
}`,
  );
  return {
    page: `(${linkWorlds})(${JSON.stringify(secret)}, false);`,
    bridge: `{
const place = location.origin + location.pathname;
const mayRun = (subFrames) => window === top || subFrames.includes(place);
const link = (${linkWorlds})(${JSON.stringify(secret)}, true);
const core = (${openBridge})(${JSON.stringify(config)}, link, ${JSON.stringify(
      bridges.flatMap(({ subFrames = [] }) => subFrames),
    )}.concat(${bridges.length > 0} && window === top ? [place] : []).includes(place));
const { notice, ...bridge } = core;
(${watchPage})(core);
${started.join('\n')}
}`,
  };
}

/** The text of a self-contained function and its data, for a bridge script. */
export function bridgeSource<Data>(
  script: (bridge: import('../interface.ts').BridgeWorld, data: Data) => void,
  data: Data,
): string {
  return `(${script})(bridge, ${JSON.stringify(data) ?? 'undefined'});`;
}
