// Assembles the first script of a framed app page: the views' own bridge, over another transport.
import { afterPage, followUserState } from '@kivostrell/desktop-runtime';
import { FRAME_HELLO } from '../../../contracts/app-bridge/frame-messages.ts';
import { BRIDGE_INVOKE_TIMEOUT_MS } from '../../../contracts/app-bridge/timeouts.ts';
import { buildAppBridge } from '../../app-bridge/page/script.ts';
import { appAddress } from '../../app-content/address.ts';
import { errorReporterBridge } from '../../app-views/page/error-reporter.ts';
import { applyLocaleInPage, applyThemeInPage } from '../../app-views/page/page-scripts.ts';
import { buildToolErrors } from '../../mcp-proxy/page/tool-errors.ts';
import { captureErrors } from './capture-errors.ts';
import { connectToShell, type FrameSettings } from './connect.ts';
import { followHost } from './follow-host.ts';
import { followVisibility } from './follow-visibility.ts';
import { restoreFormEvents } from './form-events.ts';
import { keepField } from './keep-field.ts';
import { type KeptByHost, keepState } from './keep-state.ts';

export function buildFrameScripts(appId: string, shellOrigin: string, kept: KeptByHost): string {
  const settings: FrameSettings = {
    address: appAddress(appId),
    shellOrigin,
    hello: FRAME_HELLO,
    timeoutMs: BRIDGE_INVOKE_TIMEOUT_MS,
  };
  // What the user has typed must not end the script element.
  const keptByHost = JSON.stringify(kept).replaceAll('<', '\\u003c');
  const source = `${buildToolErrors().pageSource};
((bridge) => {
(${captureErrors})(bridge);
${errorReporterBridge.pageSource};
${errorReporterBridge.source}
(${restoreFormEvents})(${afterPage});
(${followVisibility})(bridge);
(${keepField})();
(${keepState})(bridge, ${followUserState}, ${keptByHost});
(${followHost})(${JSON.stringify(appId)}, ${applyThemeInPage}, ${applyLocaleInPage});
${buildAppBridge().source}
})((${connectToShell})(${JSON.stringify(settings)}, ${afterPage}));`;
  return `<script>${source}</script>`;
}
