// Every action that an app page can invoke. A new family adds its file in `actions/` and a line here.
import type { z } from 'zod';
import type { ActionDefinition } from './action.ts';
import { a2aActions } from './actions/a2a.ts';
import { agentActions } from './actions/agent.ts';
import { agentInspectorActions } from './actions/agent-inspector.ts';
import { agentTaskActions } from './actions/agent-tasks.ts';
import { databaseActions, secretActions, storageActions } from './actions/data.ts';
import {
  clipboardActions,
  modelActions,
  notificationActions,
  systemActions,
} from './actions/desktop.ts';
import {
  brokerActions,
  handshakeActions,
  listenActions,
  pageApiActions,
} from './actions/devices.ts';
import { feishuActions } from './actions/feishu.ts';
import { appFileActions, externalFileActions, pickerActions } from './actions/files.ts';
import { fetchActions, webSocketActions } from './actions/network.ts';
import { officeActions, speechActions } from './actions/office.ts';
import { processActions } from './actions/processes.ts';
import { BridgeError } from './errors.ts';

export const BRIDGE_ACTIONS = {
  ...systemActions,
  ...storageActions,
  ...databaseActions,
  ...secretActions,
  ...appFileActions,
  ...externalFileActions,
  ...pickerActions,
  ...clipboardActions,
  ...fetchActions,
  ...webSocketActions,
  ...notificationActions,
  ...modelActions,
  ...agentActions,
  ...a2aActions,
  ...agentTaskActions,
  ...processActions,
  ...handshakeActions,
  ...brokerActions,
  ...pageApiActions,
  ...listenActions,
  ...agentInspectorActions,
  ...officeActions,
  ...speechActions,
  ...feishuActions,
};

type ActionName = keyof typeof BRIDGE_ACTIONS;
export type ActionPayload<A extends ActionName> = z.output<(typeof BRIDGE_ACTIONS)[A]['payload']>;
export type ActionReply<A extends ActionName> = z.output<(typeof BRIDGE_ACTIONS)[A]['reply']>;

/** Validates what a page sent and drops unknown fields. A missing payload counts as `{}`. */
export function parsePayload({ payload: schema }: ActionDefinition, payload: unknown): unknown {
  const parsed = schema.safeParse(payload ?? {});
  if (parsed.success) return parsed.data;
  const problems = parsed.error.issues.slice(0, 5).map(({ path, message }) => {
    const colon = /^(?:is|must|contains) /.test(message) ? '' : ':';
    return `${path.join('.') || 'payload'}${colon} ${message}`;
  });
  throw new BridgeError('INVALID_ARGS', problems.join('; '));
}
