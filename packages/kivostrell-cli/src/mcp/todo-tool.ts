import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { McpServer } from '@modelcontextprotocol/server';
import { z } from 'zod';
import type { CliVariables } from '../../../../contracts/authoring/commands.ts';
import { isSafeId } from '../../../../contracts/authoring/ids.ts';
import { TODO_REPORTS } from '../../../../contracts/authoring/plan.ts';
import { recordResult } from './results.ts';

/** Only validates: the authoring server owns the plan, and applies the call when it sees it. */
export function registerTodoTool(server: McpServer, env: CliVariables): void {
  server.registerTool(
    'authoring_todo_update',
    {
      description: 'Reports progress on one todo of the approved plan.',
      inputSchema: z.object({
        todoId: z.string(),
        status: z.enum(TODO_REPORTS),
        note: z.string().optional(),
        evidenceRef: z.string().optional(),
      }),
    },
    async (update) => {
      const ids = await readTodoIds(env);
      if (!ids.includes(update.todoId)) throw new Error(`The plan's todos are: ${ids.join(', ')}.`);
      return recordResult({ ok: true, planId: env.KIVOSTRELL_AUTHORING_PLAN_ID, ...update });
    },
  );
}

async function readTodoIds(env: CliVariables): Promise<string[]> {
  const planId = env.KIVOSTRELL_AUTHORING_PLAN_ID;
  if (!isSafeId(planId)) throw new Error('This run has no approved plan, and so no todos.');
  const root =
    env.KIVOSTRELL_AUTHORING_PLAN_ROOT ||
    join(homedir(), '.kivostrell', 'sdk-iframe', 'authoring-plans');
  const plan = JSON.parse(await readFile(join(root, 'plans', `${planId}.json`), 'utf8'));
  return plan.todos.map(({ id }: { id: string }) => id);
}
