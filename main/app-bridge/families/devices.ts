// Devices and the local network. The device broker loads at the first action after the handshake.
import {
  brokerActions,
  handshakeActions,
  listenActions,
  pageApiActions,
} from '../../../contracts/app-bridge/actions/devices.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { isUnattended } from '../../app-access/unattended.ts';
import { isPreinstallProbeAppId } from '../../app-home/app-paths.ts';
import { deviceBroker } from '../../device/entry.ts';
import { findManifest } from '../app-rights.ts';
import { type ActionFamily, defineFamily } from '../family.ts';

const acknowledge = () => ({ ok: true as const, data: null });
const loadServers = async () => (await deviceBroker.load()).listenServers;

const handshakeFamily = defineFamily(handshakeActions, {
  'broker.ready': acknowledge,
  'stream.subscribe': acknowledge,
  'stream.unsubscribe': acknowledge,
});

const brokerFamily: ActionFamily = Object.entries({ ...brokerActions, ...pageApiActions }).map(
  ([action, definition]) => [
    action,
    {
      definition,
      handle: async (payload, call) =>
        (await deviceBroker.load()).invokeDeviceAction(action, payload, call),
    },
  ],
);

const listenFamily = defineFamily(listenActions, {
  async 'ws.listen'({ port, path }, call) {
    const { isPortAllowed, startListenServer } = await loadServers();
    if (!isPortAllowed(port, findManifest(call.appId)?.listen_ports)) {
      throw new BridgeError(
        'PERMISSION_DENIED',
        `Port ${port} is not in the manifest's listen_ports`,
      );
    }
    return startListenServer(call, port, path);
  },
  'ws.listen.send': async ({ port, connId, data }, { appId }) =>
    (await loadServers()).listenSend(appId, port, connId, data),
  'ws.listen.close_conn': async ({ port, connId }, { appId }) =>
    (await loadServers()).listenCloseConn(appId, port, connId),
  'ws.listen.stop': async ({ port }, { appId }) =>
    (await loadServers()).stopListenServer(appId, port),
});

async function unlockKeys(appId: string): Promise<void> {
  if (isPreinstallProbeAppId(appId)) return;
  await (await deviceBroker.load()).unlockKeys(!isUnattended(appId));
}

export const deviceFamily: ActionFamily = [
  ...handshakeFamily,
  ...brokerFamily,
  ...listenFamily,
].map(([action, served]) => [
  action,
  action === 'broker.ready' ? served : { ...served, prepare: unlockKeys },
]);
