// An earlier version gave an app every right that it declared, and its apps keep what they had. From now
// on the user is asked.
import { existsSync } from 'node:fs';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { listAppIds, resolveAppDir } from '../app-home/app-paths.ts';
import { allowDeclaredRights } from '../package-transfer/requested-capabilities.ts';

export async function allowRightsOfEarlierApps(): Promise<void> {
  for (const appId of await listAppIds()) {
    // The branch copy's server runs whichever copy the user sees.
    for (const folder of [resolveServedFolder(appId), resolveAppDir(appId)].filter(existsSync)) {
      try {
        allowDeclaredRights(appId, folder);
      } catch (error) {
        console.warn(`[migrations] the rights of ${appId}: ${messageOf(error)}`);
      }
    }
  }
  getAppPermissions().startAsking();
}
