// A scripted model that a test steps through a run, one tool call at a time.
import { type ModelRequest, type ModelTurn, startModelServer } from './model-server.ts';

export type SteppedModel = Awaited<ReturnType<typeof startSteppedModel>>;

export async function startSteppedModel() {
  let asked = Promise.withResolvers<{ request: ModelRequest; answer(turn: ModelTurn): void }>();
  const server = await startModelServer({
    // A request without tools is no step of a run, but for example one for a title.
    turns: (request) =>
      request.body.tools
        ? new Promise((answer) => asked.resolve({ request, answer }))
        : { text: '-' },
  });
  const nextRequest = async () => (await asked.promise).request;

  async function answer(turn: ModelTurn): Promise<void> {
    const waiting = await asked.promise;
    asked = Promise.withResolvers();
    waiting.answer(turn);
  }

  return {
    ...server,
    /** The request that waits for the next step. */
    nextRequest,
    /** Calls a tool, and returns its result as the model gets it. */
    async callTool(name: string, input: Record<string, unknown> = {}): Promise<string> {
      await answer({ tools: [{ name, input }] });
      const blocks: { type: string; content: string }[] = (await nextRequest()).body.messages.at(
        -1,
      ).content;
      return blocks.find(({ type }) => type === 'tool_result')?.content ?? '';
    },
    /** Ends the run. */
    finish: (text: string) => answer({ text }),
  };
}
