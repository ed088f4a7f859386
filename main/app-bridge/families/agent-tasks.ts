import { randomUUID } from 'node:crypto';
import { agentTaskActions } from '../../../contracts/app-bridge/actions/agent-tasks.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { tasksOf } from '../../agent-tasks/entry.ts';
import type { StartThread } from '../../agent-tasks/participant.ts';
import { type BridgeCall, defineFamily } from '../family.ts';
import { startStream } from './processes.ts';

export const agentTaskFamily = defineFamily(agentTaskActions, {
  'agent.task.create': async ({ participants, ...description }, call) => {
    const { AgentTask } = await import('../../agent-tasks/agent-task.ts');
    const { appId } = call;
    const { taskId } = description;
    if (tasksOf(appId).has(taskId)) {
      throw new BridgeError('INVALID_ARGS', `The task "${taskId}" already exists`);
    }
    const task = new AgentTask({ ...description, appId });
    tasksOf(appId).set(taskId, task);
    await task.start(participants, threadsOf(call));
    return { ok: true, task: task.serialize() };
  },
  'agent.task.addParticipant': async ({ taskId, participant }, call) => {
    const task = requireTask(call, taskId);
    await task.addParticipant(participant, threadsOf(call));
    return { ok: true, task: task.serialize() };
  },
  'agent.task.sendMessage': async ({ taskId, messageKey = randomUUID(), ...message }, call) => {
    const task = requireTask(call, taskId);
    const deliveredTo = await task.sendMessage({ ...message, messageKey }, threadsOf(call));
    return { ok: true, deliveredTo, task: task.serialize() };
  },
  'agent.task.get': ({ taskId }, call) => ({ task: requireTask(call, taskId).serialize() }),
});

const threadsOf =
  (call: BridgeCall): StartThread =>
  async (payload, onEvent) => {
    const { prepareOwnScript } = await import('../../host-process/launch.ts');
    const launch = payload.isOwnScript && prepareOwnScript(payload.args, payload.env);
    return startStream(payload, call, { onEvent, ...(launch && { launch }) });
  };

function requireTask({ appId }: BridgeCall, taskId: string) {
  const task = tasksOf(appId).get(taskId);
  if (!task) throw new BridgeError('NOT_FOUND', `The app has no task "${taskId}"`);
  return task;
}
