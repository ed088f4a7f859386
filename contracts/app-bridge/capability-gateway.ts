// The first capability rule that every bridge call passes: which declarations an action requires.

type CapabilityProviderId =
  'system' | 'storage' | 'file' | 'network' | 'device' | 'agent' | 'process' | 'media' | 'runtime';

interface ActionPolicy {
  provider: CapabilityProviderId;
  /** The app must declare at least one of these. */
  anyOf?: readonly string[];
  /** An app in legacy mode passes without any of them. */
  allowLegacy?: true;
}

interface CapabilityGatewayRequest {
  action: string;
  capabilities: readonly string[];
  legacyMode: boolean;
}

interface CapabilityGatewayDecision {
  ok: boolean;
  provider: CapabilityProviderId;
  /** Present when the capability rule decided, either way. */
  required?: readonly string[];
  /** Present on a denial. */
  reason?: string;
}

export const FEISHU_CAPABILITIES = {
  auth: 'connector.feishu.auth',
  im: 'connector.feishu.im',
  contact: 'connector.feishu.contact',
  team: 'connector.feishu.team_context',
} as const;
const { auth, im, contact, team } = FEISHU_CAPABILITIES;

type Row = [actions: string[], provider: CapabilityProviderId, anyOf: string[], legacy?: 'legacy'];

const under = (prefix: string, ...names: string[]) => names.map((name) => prefix + name);
const feishu = (...names: string[]) => under('connectors.feishu.', ...names);
const keyValueVerbs = ['get', 'set', 'remove', 'list'];

const exactRows: Row[] = [
  [['system.getLocale', 'system.getThemeMode'], 'system', [], 'legacy'],
  [under('db.', ...keyValueVerbs), 'storage', ['storage', 'database'], 'legacy'],
  [under('storage.', ...keyValueVerbs), 'storage', ['storage', 'database'], 'legacy'],
  [['db.query', 'db.exec'], 'storage', ['database', 'storage'], 'legacy'],
  [['fetch'], 'network', ['network'], 'legacy'],
  [['host.network.fetch'], 'network', ['network', 'host.network.fetch']],
  [['clipboard.read', 'clipboard.write'], 'system', ['clipboard']],
  [['host.clipboard.read'], 'system', ['clipboard', 'host.clipboard.read']],
  [['host.clipboard.write'], 'system', ['clipboard', 'host.clipboard.write']],
  [['host.desktop.metrics'], 'system', ['host.desktop.metrics']],
  [['kivoagent:memory-agent:query'], 'agent', ['kivoagent_invoke']],
  [under('bridge.memory.', 'list', 'read', 'querySql', 'search'), 'agent', ['host.memory.read']],
  [['kivoagent.notify'], 'agent', ['kivoagent_event'], 'legacy'],
  [['llm:complete'], 'agent', ['llm_complete', 'kivoagent_invoke'], 'legacy'],
  [['shell.exec'], 'process', ['kivoagent_invoke'], 'legacy'],
  [['host.process.spawn'], 'process', ['kivoagent_invoke', 'host.process.spawn']],
  [['host.process.runtime.ensure'], 'process', ['host.process.stream', 'host.process.spawn']],
  [under('host.process.daemon.', 'spawn', 'kill'), 'process', ['host.process.daemon']],
  [
    [
      ...under('host.process.stream.', 'spawn', 'replay', 'send', 'abort'),
      ...under('agent.task.', 'create', 'addParticipant', 'sendMessage'),
    ],
    'process',
    ['host.process.stream'],
  ],
  [feishu('status'), 'agent', [auth, im, contact, team]],
  [feishu('auth.beginQrBinding', 'auth.pollQrBinding', 'auth.autoStart'), 'agent', [auth]],
  [feishu('permissions.applyTenantScopes', 'permissions.requestUserOAuth'), 'agent', [auth]],
  [
    feishu('permissions.requirements', 'permissions.status', 'diagnostics.run'),
    'agent',
    [auth, contact, team],
  ],
  [feishu('im.sendMessage', 'im.sendToOwner'), 'agent', [im]],
  [feishu('im.listChats', 'im.listChatMembers'), 'agent', [im, team]],
  [feishu('contact.searchUsers', 'contact.getUser'), 'agent', [contact, team]],
  [feishu('openapiRequest', 'capabilityProbe', 'capabilities.probe'), 'agent', [team]],
  [feishu('events.subscribe', 'events.unsubscribe', 'events.onEvent'), 'agent', [team]],
  [feishu('teamConfigSave', 'teamConfigLoad'), 'agent', [team]],
  [['a2a.sendToMain', 'a2a.subscribe'], 'agent', ['app_comm']],
];

const prefixRows: Row[] = [
  [['host.storage.'], 'storage', ['storage', 'database', 'host.storage']],
  [
    ['host.fs.'],
    'file',
    ['storage', 'filesystem', 'host.storage', 'host.fs.read', 'host.fs.write', 'host.fs.external'],
  ],
  [['media.'], 'media', ['camera', 'microphone', 'media_capture']],
  [['device.', 'net.', 'rtc.'], 'device', []],
  [['runtime.'], 'runtime', []],
  [['office.'], 'file', ['filesystem'], 'legacy'],
];

const toPolicies = (rows: Row[]) =>
  rows.flatMap(([names, provider, anyOf, legacy]) =>
    names.map((name): [string, ActionPolicy] => [
      name,
      { provider, ...(anyOf.length > 0 && { anyOf }), ...(legacy && { allowLegacy: true }) },
    ]),
  );

export const EXACT_POLICIES: ReadonlyMap<string, ActionPolicy> = new Map(toPolicies(exactRows));
const PREFIX_POLICIES: readonly [string, ActionPolicy][] = toPolicies(prefixRows);

export function findActionPolicy(action: string): ActionPolicy | undefined {
  return (
    EXACT_POLICIES.get(action) ?? PREFIX_POLICIES.find(([prefix]) => action.startsWith(prefix))?.[1]
  );
}

/** The authoring supervision looks for these words in an app's output, so keep them exact. */
export const capabilityRequired = (anyOf: readonly string[]) =>
  `${anyOf.join(' or ')} capability required`;

export const capabilityGateway = {
  /** An action without a policy passes: the dispatcher must refuse the names that it doesn't know. */
  check({ action, capabilities, legacyMode }: CapabilityGatewayRequest): CapabilityGatewayDecision {
    const { provider = 'system', anyOf, allowLegacy } = findActionPolicy(action) ?? {};
    if (!anyOf || (legacyMode && allowLegacy)) return { ok: true, provider };
    return anyOf.some((name) => capabilities.includes(name))
      ? { ok: true, provider, required: anyOf }
      : { ok: false, provider, required: anyOf, reason: capabilityRequired(anyOf) };
  },
};
