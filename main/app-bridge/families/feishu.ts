import { feishuActions } from '../../../contracts/app-bridge/actions/feishu.ts';
import { confirmBotBinding } from '../../app-access/consent.ts';
import { findDialogWindow } from '../../app-views/dialog-window.ts';
import { connector } from '../../feishu/entry.ts';
import { authorize } from '../app-rights.ts';
import { defineFamily } from '../family.ts';

const SUBSCRIBE = 'connectors.feishu.events.subscribe';

const { load } = connector;

export const feishuFamily = defineFamily(feishuActions, {
  'connectors.feishu.status': async () => (await load()).getFeishuConnectorStatus(),
  'connectors.feishu.auth.autoStart': async () => (await load()).autoStartFeishuConnector(),
  'connectors.feishu.auth.beginQrBinding': async (input) =>
    (await load()).beginFeishuConnectorQr(input),
  'connectors.feishu.auth.pollQrBinding': async (input, { appId }) =>
    (await load()).pollFeishuConnectorQr(input, (bot) =>
      confirmBotBinding(findDialogWindow(appId), appId, bot),
    ),
  'connectors.feishu.im.sendMessage': async (input) =>
    (await load()).sendFeishuConnectorMessage(input),
  'connectors.feishu.im.sendToOwner': async (input) =>
    (await load()).sendFeishuConnectorMessageToOwner(input),
  'connectors.feishu.im.listChats': async (input) => (await load()).listFeishuConnectorChats(input),
  'connectors.feishu.im.listChatMembers': async (input) =>
    (await load()).listFeishuConnectorChatMembers(input),
  'connectors.feishu.contact.searchUsers': async (input) =>
    (await load()).searchFeishuConnectorUsers(input),
  'connectors.feishu.contact.getUser': async (input) =>
    (await load()).getFeishuConnectorUser(input),
  'connectors.feishu.permissions.requirements': async () =>
    (await load()).getFeishuConnectorPermissionRequirements(),
  'connectors.feishu.permissions.status': async () =>
    (await load()).getFeishuConnectorPermissionStatus(),
  'connectors.feishu.permissions.applyTenantScopes': async () =>
    (await load()).applyFeishuConnectorPermissionApproval(),
  'connectors.feishu.permissions.requestUserOAuth': () => ({
    ok: false,
    code: 'NOT_IMPLEMENTED',
    error:
      "Access with a user's identity, as /open-apis/search/v1/user needs, is not available yet.",
  }),
  'connectors.feishu.diagnostics.run': async (input) =>
    (await load()).getFeishuConnectorDiagnostics(input),
  'connectors.feishu.openapiRequest': async (input) =>
    (await load()).feishuConnectorOpenapiRequest(input),
  'connectors.feishu.capabilities.probe': async (input) =>
    (await load()).probeFeishuConnectorCapabilities(input),
  'connectors.feishu.capabilityProbe': async (input) =>
    (await load()).probeFeishuConnectorCapabilities(input),
  'connectors.feishu.teamConfigSave': async ({ config }) =>
    (await load()).saveFeishuTeamConfig(config),
  'connectors.feishu.teamConfigLoad': async () => (await load()).loadFeishuTeamConfig(),
  [SUBSCRIBE]: async (input, { appId, frame }) =>
    (await load()).registerFeishuEventClaim(appId, {
      ...input,
      isHeld: () => frame.isAlive() && maySubscribe(appId),
      deliver: (event) => frame.send('feishu:event', event),
    }),
  'connectors.feishu.events.unsubscribe': async (_input, { appId }) =>
    (await load()).releaseFeishuEventClaim(appId),
});

/** The user may switch the capability off while the claim lasts. */
function maySubscribe(appId: string): boolean {
  try {
    authorize(appId, SUBSCRIBE, feishuActions[SUBSCRIBE]);
    return true;
  } catch {
    return false;
  }
}
