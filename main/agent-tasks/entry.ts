import type { AgentTask } from './agent-task.ts';

/** Tasks last until the program ends; their processes end with the app's view. */
const tasksByApp = new Map<string, Map<string, AgentTask>>();

/** By task id. Another app's ids are simply unknown here. */
export function tasksOf(appId: string): Map<string, AgentTask> {
  const tasks = tasksByApp.get(appId) ?? new Map();
  tasksByApp.set(appId, tasks);
  return tasks;
}

export function forgetAppTasks(appId: string): void {
  tasksByApp.delete(appId);
}
