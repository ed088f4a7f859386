// The payloads of the engine's gate markers, and their conversion for the decision card.
import { t } from '../../../store/translate.ts';
import type { ActiveGateData, ActiveGateOption } from '../../../store/ui/gate-slice.ts';
import type { PlainTextKey } from '../../../texts/catalog.ts';

export interface ConfirmData {
  toolUseId: string;
  toolName?: string;
  title: string;
  description?: string;
  options?: { id: string; label: string; style?: string }[];
  isDenyFirst?: boolean;
  timeoutMs?: number;
}

export interface PermissionData {
  permissionId: string;
  appId?: string;
  agentId?: string;
  title: string;
  description?: string;
  targets?: string[];
  grantOptions?: string[];
  timeoutMs?: number;
}

export interface PlanData {
  planId: string;
  appId?: string;
  agentId?: string;
  title?: string;
  summary?: string;
  steps?: { id: string; title: string; risk?: string; detail?: string }[];
}

export interface InputData {
  inputId: string;
  appId?: string;
  agentId?: string;
  title: string;
  description?: string;
  choices?: { id: string; label: string }[];
}

export const listOf = <Item>(value: Item[] | undefined): Item[] =>
  Array.isArray(value) ? value : [];

const isDeclining = ({ id }: { id: string }) => /^(deny|reject)$/.test(id);

/** `agentId` is the chat in which the tool call waits. */
export function confirmGate(data: ConfirmData, agentId: string): ActiveGateData {
  const { toolUseId, toolName, title, description } = data;
  const options = listOf(data.options).map(
    ({ id, label, style = '' }): ActiveGateOption => ({
      id,
      label,
      variant: /^(danger|deny)$/.test(style) || isDeclining({ id }) ? 'danger' : 'default',
    }),
  );
  return {
    id: toolUseId,
    type: 'confirm',
    title: `⚠️ ${title}`,
    ...(description && { detail: [description] }),
    options,
    defaultIndex: Math.max(
      0,
      options.findIndex(({ id }) => id === (data.isDenyFirst ? 'deny' : 'approve')),
    ),
    ...countdownOf(data),
    meta: { toolUseId, toolName, agentId },
  };
}

const grantLabels: Record<string, PlainTextKey> = {
  once: 'gates.allowOnce',
  session: 'gates.allowSession',
  always: 'gates.allowAlways',
  deny: 'gates.deny',
};

export function permissionGate(data: PermissionData): ActiveGateData {
  const { permissionId, appId, agentId, title, description } = data;
  const targets = listOf(data.targets).map((target) => `  • ${target}`);
  const detail = [
    ...(description ? [description] : []),
    ...(description && targets.length > 0 ? [''] : []),
    ...targets,
  ];
  return {
    id: permissionId,
    type: 'permission',
    title: `🔑 ${title}`,
    detail,
    options: listOf(data.grantOptions).map((id) => ({
      id,
      label: grantLabels[id] ? t(grantLabels[id]) : id,
      variant: id === 'deny' ? 'danger' : 'default',
    })),
    defaultIndex: 0,
    ...countdownOf(data),
    meta: { permissionId, appId, agentId },
  };
}

const countdownOf = ({ timeoutMs }: { timeoutMs?: number }) =>
  timeoutMs ? { countdown: Math.ceil(timeoutMs / 1000) } : {};

/**
 * Silence grants no permission and approves no tool call: without an option that declines, the card
 * stays open. Only a paused build goes on with its default.
 */
export const optionOnTimeout = ({ type, options, defaultIndex = 0 }: ActiveGateData) =>
  type === 'pause' ? options[defaultIndex] : options.find(isDeclining);
