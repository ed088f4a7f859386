import { defineTool } from '@kivostrell/kivoagent/tools/tool';
import { z } from 'zod';
import type { AgentTool } from './tool.ts';

/**
 * Has the agent judge a message before it can change anything. `kivoapp` always offers it, though only
 * some runs begin closed: with other tools, a provider would not find the beginning of the prompt in its
 * cache.
 */
export const beginChangesTool: AgentTool = defineTool({
  name: 'BeginChanges',
  description:
    'Opens the workspace for changes, where the task says that it is closed. Call it if the user wants the app to be different now, in whatever words: an order, a wish, a complaint about how it works, a request that is a question only in form. Do not call it if they only ask, comment or thank, want an explanation first, or want nothing changed for now, however useful a change would be. Then just answer.',
  phase: 'reading',
  // A message that asks for no change has no such words.
  input: z.object({ wish: z.string().min(1).describe('The user’s own words that ask for it.') }),
  run(_wish, { workspace }) {
    workspace.isClosed = false;
    return 'The files can be changed now.';
  },
});
