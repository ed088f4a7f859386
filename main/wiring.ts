// The composition root: connects each subsystem's ports to the subsystems that it cannot import.
// A collaborator plugs in with one line here.
import * as appIndex from './app-index/entry.ts';
import { appLifecyclePorts } from './app-lifecycle/ports.ts';
import { connectPorts } from './core/ports.ts';
import { takeDomainSeed } from './engine-bridge/entry.ts';
import { engineBridgePorts } from './engine-bridge/ports.ts';
import { getAppDatabases } from './host-services/app-databases.ts';
import { shellWindowPorts } from './shell-window/ports.ts';

export function connectSubsystems(): void {
  connectPorts(shellWindowPorts, {
    onWindowCreated: [],
  });

  connectPorts(appLifecyclePorts, {
    takeDomainSeed,
    beforeDelete: [
      { name: 'app view' },
      { name: 'MCP server' },
      { name: 'shares' },
      { name: 'database', run: (appId) => getAppDatabases().close(appId) },
    ],
    afterDelete: [
      { name: 'apps index', run: appIndex.removeAppIndex },
      { name: 'registry of installed packages', run: appIndex.removeShadowEntry },
      { name: 'update subscription' },
      { name: 'tombstone', run: appIndex.markDeletedAppTombstone },
    ],
  });

  connectPorts(engineBridgePorts, {
    providers: [],
    toolRouters: [],
  });
}
