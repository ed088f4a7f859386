// Read-only views of the agent's memory and state. The memory actions check their own arguments,
// and report a failure as `{ ok: false, error }`.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const unchecked = z.unknown().optional();
const reply = z.looseObject({ ok: z.boolean() });

export const agentInspectorActions = {
  'bridge.memory.list': {
    description: "Lists up to 200 entries of a folder in the agent's data folder.",
    payload: z.object({ subPath: z.unknown().default('') }),
    reply,
  },
  'bridge.memory.read': {
    description: "Reads a text file of up to 1 MB in the agent's data folder.",
    payload: z.object({ subPath: unchecked }),
    reply,
  },
  'bridge.memory.querySql': {
    description: "Returns up to 1000 rows of one table of the agent's memory database.",
    payload: z.object({ table: unchecked, opts: unchecked }),
    reply,
  },
  'bridge.memory.search': {
    description: "Returns up to 50 of the agent's memories, best match first.",
    payload: z.object({ query: unchecked, opts: unchecked }),
    reply,
  },
  'agent.console.snapshot': {
    description:
      "Summarizes the user's agent: model, skills, tools, apps, memory, schedules and token usage. `overview` holds the counters.",
    payload: z.object({}),
    reply: z.looseObject({ generatedAt: z.string(), overview: z.looseObject({}) }),
    needs: ['host.memory.read'],
  },
} satisfies ActionDefinitions;
