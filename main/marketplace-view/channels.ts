import type { Calls } from '../../contracts/ipc/index.ts';
import type { MarketplacePageCalls } from '../../contracts/ipc/marketplace-view.ts';
import { MARKETPLACE_INSTALL_PROGRESS_EVENT } from '../../contracts/marketplace/records.ts';
import { MARKETPLACE_WCV_OPEN_APP_EVENT } from '../../contracts/marketplace/web-bridge.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { pushToShell } from '../ipc/push.ts';
import { type Caller, handle, handleFrom, handleOrReject, receive } from '../ipc/registry.ts';
import { generateChangelog } from '../marketplace/changelog.ts';
import { getDeviceId } from '../marketplace/config.ts';
import { installRelease } from '../marketplace/install-release.ts';
import { readIcon } from '../marketplace/outbound.ts';
import * as records from '../marketplace/publish-records.ts';
import { canPublish } from '../marketplace/publishability.ts';
import { updateSubscription } from '../marketplace/subscriptions.ts';
import { importLocalApp, listInstalledMarketplaceApps, listPublishableApps } from './local-apps.ts';
import { proxyRequest } from './proxy-request.ts';
import { preparePublishPreview, publishApp } from './publish-app.ts';
import { saveAuthTokenFromWeb } from './token-capture.ts';
import { MarketplaceViewHost } from './view-host.ts';

export function registerMarketplaceWcvHost(): void {
  const host = new MarketplaceViewHost();
  registerShellChannels(host);
  registerPageChannels(host);
}

function registerShellChannels(host: MarketplaceViewHost): void {
  let stopWatchingShell = () => {};
  handleFrom('marketplace-wcv:create', ['shell'], (caller, { bounds, isDark, locale }) => {
    // A shell that reloads has no chance to hide the view itself.
    stopWatchingShell();
    stopWatchingShell = caller.onGone(() => host.setVisible(false));
    return orFailure(() => host.create(bounds, { isDark: !!isDark, locale }));
  });
  handleOrReject('marketplace-wcv:set-bounds', (bounds) => ({ ok: host.setBounds(bounds) }));
  handleOrReject('marketplace-wcv:set-visible', (isShown) => ({ ok: host.setVisible(isShown) }));
  receive('marketplace-wcv:set-overlays', (_caller, overlays) => host.setOverlays(overlays));
  handleOrReject('marketplace-wcv:destroy', () => {
    host.destroy();
    return { ok: true };
  });
  handleOrReject('marketplace-wcv:send-theme', (isDark) => ({
    ok: host.changeState({ isDark: !!isDark }),
  }));
  handleOrReject('marketplace-wcv:send-locale', (locale) => ({
    ok: host.changeState({ locale }),
  }));
  handleOrReject('marketplace-wcv:is-active', () => ({ active: host.isActive }));
  handle('marketplace:prepare-publish-preview', preparePublishPreview);
  // The host knows the shell's language only once the marketplace page was open.
  handle('marketplace:publish-app', async (request) =>
    publishApp(request, await readMainWindowLocale()),
  );
}

function registerPageChannels(host: MarketplaceViewHost): void {
  function handleFromPage<C extends keyof MarketplacePageCalls>(
    channel: C,
    handler: (
      caller: Caller,
      ...args: Parameters<Calls[C]>
    ) => ReturnType<Calls[C]> | Promise<ReturnType<Calls[C]>>,
  ): void {
    const guarded = (caller: Caller, ...args: Parameters<Calls[C]>) => {
      if (!host.isMarketPage(caller)) throw new Error(`FORBIDDEN_SENDER: '${channel}'`);
      return handler(caller, ...args);
    };
    handleFrom(channel, ['other'], guarded as never);
  }

  handleFromPage('marketplace-wcv:list-publishable-apps', (_, options) =>
    listPublishableApps(options, host.locale),
  );
  handleFromPage('marketplace-wcv:list-installed-marketplace-apps', () => {
    try {
      return listInstalledMarketplaceApps();
    } catch (error) {
      console.warn('[marketplace-wcv] listing the installed apps failed:', messageOf(error));
      return [];
    }
  });
  handleFromPage('marketplace-wcv:install', (caller, request) =>
    orFailure(() => {
      host.requirePress();
      return installRelease(request, (progress) =>
        caller.send(MARKETPLACE_INSTALL_PROGRESS_EVENT, progress),
      );
    }),
  );
  handleFromPage('marketplace-wcv:import-local-app', () =>
    orFailure(() => {
      host.requirePress();
      return importLocalApp(host.locale);
    }),
  );
  handleFromPage('marketplace-wcv:open-app', (_, appId) => {
    host.requirePress();
    const ok = isText(appId) && getMainWindow() !== undefined;
    if (ok) pushToShell(MARKETPLACE_WCV_OPEN_APP_EVENT, { appId });
    return { ok };
  });

  handleFromPage('marketplace-wcv:can-publish', (_, appId) => canPublish(appId));
  handleFromPage('marketplace-wcv:read-icon', (_, appId) => orFailure(() => readIcon(appId)));
  handleFromPage('marketplace-wcv:generate-changelog', (_, ...args) => generateChangelog(...args));
  handleFromPage('marketplace-wcv:publish-app', async (_, request) => {
    // The page can't confirm for the user what is published, nor under whose name.
    const toAsk = { ...request, skip_preview_confirm: false };
    const result = await orFailure(() => publishApp(toAsk, host.locale));
    // The shell subscribes after its own publishes; the page has no member for that.
    const subscribed =
      result.ok &&
      (await orFailure(() => updateSubscription({ ...result, app_id: request.appId })));
    if (subscribed && 'error' in subscribed) {
      console.warn('[marketplace-wcv] subscribing to the release failed:', subscribed.error);
    }
    return result;
  });
  handleFromPage('marketplace-wcv:get-publish-records', () => records.getPublishRecords());
  handleFromPage('marketplace-wcv:save-publish-record', (_, ...args) =>
    records.savePublishRecord(...args),
  );
  handleFromPage('marketplace-wcv:delete-publish-record', (_, appId) =>
    records.deletePublishRecord(appId),
  );

  handleFromPage('marketplace-wcv:get-device-id', () => ({ device_id: getDeviceId() }));
  handleFromPage('marketplace-wcv:save-auth-token', (_, token, publisher) =>
    orFailure(() => saveAuthTokenFromWeb(token, publisher)),
  );
  handleFromPage('marketplace-wcv:proxy-request', (_, request) => proxyRequest(request));
  receive('marketplace-wcv:close', (caller) => host.isMarketPage(caller) && host.close(), [
    'other',
  ]);
}

async function orFailure<T>(work: () => T | Promise<T>) {
  try {
    return await work();
  } catch (error) {
    return { ok: false, error: messageOf(error) } as const;
  }
}
