// The members of the page globals that just send an action. Subscriptions and other members with
// behaviour of their own are in the bridge script.
import { DEVICE_MEMBERS } from './actions/devices.ts';

/**
 * The action, followed by the payload field of each argument. Without fields the member's only
 * argument is the payload; "..." stands for an options record that is merged into the payload.
 */
export type PageMember = readonly [action: string, ...argumentFields: string[]];

/** Keyed by the member's path, such as "storage.get" for `kivostrell.storage.get`. */
export type PageMembers = Readonly<Record<string, PageMember>>;

const feishu = (action: string, ...paths: string[]): PageMembers =>
  Object.fromEntries(
    paths.map((path) => [`connectors.feishu.${path}`, [`connectors.feishu.${action}`]]),
  );

/** Members of `kivostrell` with behaviour of their own. */
export const SCRIPTED_MEMBERS = [
  'invoke',
  'getContext',
  'reloadApp',
  'getTools',
  'callTool',
  'onEvent',
  'storage.getCached',
  'a2a.onEvent',
  'lifecycle.onWake',
  'processStream.onEvent',
  'ws.listen',
  'browser.onAgentEvent',
  'browser.onWcvEvent',
  'connectors.feishu.onStatus',
  'connectors.feishu.events.onEvent',
  'connectors.feishu.events.subscribe',
];

/** Of `kivostrell`, which is also offered as `quarnstrell`. */
export const PAGE_MEMBERS: PageMembers = {
  'system.getLocale': ['system.getLocale'],
  'system.getThemeMode': ['system.getThemeMode'],
  'system.getMetrics': ['host.desktop.metrics'],
  'system.getAgentSnapshot': ['agent.console.snapshot'],
  'office.createSession': ['office.createSession'],
  'office.getSession': ['office.getSession', 'sessionId'],
  'office.exportSession': ['office.exportSession', 'sessionId'],
  'office.snapshotSession': ['office.snapshotSession', 'sessionId', 'label'],
  'office.restoreSession': ['office.restoreSession', 'sessionId', 'snapshotId'],
  'office.replaceSessionFile': ['office.replaceSessionFile', 'sessionId', 'sourcePath'],
  'office.disposeSession': ['office.disposeSession', 'sessionId'],
  'media.getAsrTicket': ['media.asr.ticket'],
  'storage.get': ['storage.get', 'key'],
  'storage.set': ['storage.set', 'key', 'value'],
  'storage.remove': ['storage.remove', 'key'],
  'storage.list': ['storage.list', 'prefix'],
  'db.query': ['db.query', 'sql', 'params'],
  'db.exec': ['db.exec', 'sql', 'params'],
  'db.get': ['db.get', 'key'],
  'db.set': ['db.set', 'key', 'value'],
  'db.remove': ['db.remove', 'key'],
  'db.list': ['db.list', 'prefix'],
  'auth.getSecret': ['auth.getSecret', 'key'],
  'auth.setSecret': ['auth.setSecret', 'key', 'value'],
  'fs.appRead': ['fs.appRead', 'path', 'encoding'],
  'fs.appWrite': ['fs.appWrite', 'path', 'content', 'encoding'],
  'fs.pick': ['fs.pick'],
  'fs.pickBookmark': ['fs.bookmark.pick'],
  'fs.read': ['host.fs.read', 'path', 'encoding'],
  'fs.write': ['host.fs.write', 'path', 'content', 'encoding'],
  'fs.remove': ['host.fs.remove', 'path'],
  'fs.stat': ['host.fs.stat', 'path'],
  'fs.list': ['host.fs.list', 'path'],
  'clipboard.read': ['clipboard.read'],
  'clipboard.write': ['clipboard.write'],
  'http.fetch': ['fetch', 'url', '...'],
  'ws.connect': ['ws.connect', 'url', '...'],
  'ws.send': ['ws.send', 'channel', 'data'],
  'ws.close': ['ws.close', 'channel', 'code', 'reason'],
  'notification.show': ['notification.show'],
  'ai.chat': ['llm:complete'],
  'agent.chat': ['kivoagent.chat'],
  'agent.notify': ['kivoagent.notify'],
  'agent.queryMemory': ['kivoagent:memory-agent:query', 'sql'],
  'agent.schedule': ['kivoagent:agent:schedule'],
  'agent.unschedule': ['kivoagent:agent:unschedule', 'scheduleId'],
  'agent.preauthorize': ['kivoagent:agent:preauthorize', 'toolName'],
  'agent.upsertDomainSeed': ['kivoagent:domain-seed:upsert'],
  'agent.task.create': ['agent.task.create'],
  'agent.task.addParticipant': ['agent.task.addParticipant'],
  'agent.task.sendMessage': ['agent.task.sendMessage'],
  'agent.task.get': ['agent.task.get'],

  ensureRuntime: ['host.process.runtime.ensure'],
  'processStream.spawn': ['host.process.stream.spawn'],
  'processStream.send': ['host.process.stream.send'],
  'processStream.abort': ['host.process.stream.abort'],
  'a2a.sendToMain': ['a2a.sendToMain'],
  ...Object.fromEntries(DEVICE_MEMBERS.map((action) => [action, [action] as const])),

  ...feishu('status', 'status'),
  ...feishu('auth.autoStart', 'autoStart', 'auth.autoStart'),
  ...feishu('auth.beginQrBinding', 'qrBegin', 'auth.beginQrBinding'),
  ...feishu('auth.pollQrBinding', 'qrPoll', 'auth.pollQrBinding'),
  ...feishu('permissions.requirements', 'permissionRequirements', 'permissions.requirements'),
  ...feishu('permissions.status', 'permissionStatus', 'permissions.status'),
  ...feishu('permissions.applyTenantScopes', 'applyPermissions', 'permissions.applyTenantScopes'),
  ...feishu('permissions.requestUserOAuth', 'permissions.requestUserOAuth'),
  ...feishu('im.sendMessage', 'sendMessage', 'im.sendMessage'),
  ...feishu('im.sendToOwner', 'sendToOwner', 'im.sendToOwner'),
  ...feishu('im.listChats', 'listChats', 'im.listChats'),
  ...feishu('im.listChatMembers', 'listChatMembers', 'im.listChatMembers'),
  ...feishu('contact.searchUsers', 'contact.searchUsers'),
  ...feishu('contact.getUser', 'contact.getUser'),
  ...feishu('openapiRequest', 'openapiRequest'),
  ...feishu('capabilities.probe', 'capabilityProbe', 'capabilities.probe'),
  ...feishu('teamConfigSave', 'teamConfigSave'),
  ...feishu('teamConfigLoad', 'teamConfigLoad'),
  ...feishu('diagnostics.run', 'diagnostics'),
};

/** Of `kivostrellBridge`. */
export const MEMORY_MEMBERS: PageMembers = {
  'memory.list': ['bridge.memory.list', 'subPath'],
  'memory.read': ['bridge.memory.read', 'subPath'],
  'memory.querySql': ['bridge.memory.querySql', 'table', 'opts'],
  'memory.search': ['bridge.memory.search', 'query', 'opts'],
};
