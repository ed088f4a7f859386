import { getDesktop } from '../core/desktop.ts';
import { appLifecyclePorts } from './ports.ts';

/** Reloads the app from disk wherever it is open. Returns the number of reloaded pages. */
export async function refreshInstalledAppWebContentsFromDisk(appId: string): Promise<number> {
  const manager = appLifecyclePorts.findAppViews();
  let count = 0;
  try {
    manager?.invalidateAppLoadCache(appId);
    if (await manager?.reloadWithState(appId)) count++;
  } catch (error) {
    const reason = (error as Error).message;
    console.warn(`[app-branch] managed reload failed for ${appId}: ${reason}`);
    throw error;
  }

  const address = `kivostrell://apps/${appId}/`;
  const windows = getDesktop().windows;
  const others = windows
    .flatMap((window) => [window.page, ...window.views.map((view) => view.page)])
    .filter((page) => !page.isDestroyed && page.url.startsWith(address))
    .filter((page) => !manager?.findByWebContentsId(page.id));
  await Promise.all(
    others.map(async (page) => {
      try {
        await page.load(`${address}index.html`);
        count++;
      } catch (error) {
        const reason = (error as Error).message;
        console.warn(`[app-branch] reload of page ${page.id} failed for ${appId}: ${reason}`);
      }
    }),
  );
  console.log(`[app-branch] reloaded ${count} page(s) of ${appId}`);
  return count;
}
