// Gives the engine a session's tools: the host's own first, then those that its page registered.
import type { ToolRouter, ToolRouterContext } from '@kivostrell/kivoagent';
import { SessionRunContext } from './host-session.ts';
import type { AgentHostOptions, HostOwnedTool, HostOwnedToolContext } from './interface.ts';

export function createToolRouter(options: AgentHostOptions): ToolRouter {
  const { exportedTools, toolTimeoutMs } = options;

  function sessionTools({ session, runId }: SessionRunContext, signal: AbortSignal) {
    const { appId, pageTools } = session;
    return {
      hasSessionTool: (name) => pageTools.has(name) || exportedTools.has(appId, name),
      emitBrowserTaskEvent: (event) => session.reportTask(runId, event),
      invokeSessionTool(name, args, timeoutMs = toolTimeoutMs) {
        const limit = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]);
        return pageTools.has(name)
          ? session.invokePageTool(runId, name, args, limit)
          : exportedTools.invoke(appId, name, args, limit);
      },
    } satisfies Partial<HostOwnedToolContext>;
  }

  async function toolsOf(run: SessionRunContext, signal: AbortSignal): Promise<HostOwnedTool[]> {
    const pageTools = [...run.session.pageTools.values()].map(
      (def): HostOwnedTool => ({
        def,
        execute: (args, { invokeSessionTool }) => invokeSessionTool(def.name, args),
      }),
    );
    return [...(await options.listHostTools(run.session, sessionTools(run, signal))), ...pageTools];
  }

  const signalOf = ({ signal }: ToolRouterContext) => signal ?? new AbortController().signal;

  return {
    timeoutMs: toolTimeoutMs,
    async listTools(context) {
      const run = context.runContext;
      if (!(run instanceof SessionRunContext)) return [];
      return (await toolsOf(run, signalOf(context))).map(({ def }) => def);
    },
    async invokeTool(context) {
      const { runContext: run, name, args, toolCallId, appId } = context;
      const unknown = { content: `There is no tool ${name}.`, isError: true };
      if (!(run instanceof SessionRunContext)) return unknown;
      const signal = signalOf(context);
      const tool = (await toolsOf(run, signal)).find(({ def }) => def.name === name);
      if (!tool) return unknown;
      const call = { sessionId: run.session.id, appId, runId: run.runId, toolCallId, signal };
      const result = await tool.execute(args, { ...call, ...sessionTools(run, signal) });
      if (!result.ok) return { content: result.error, isError: true };
      const { data = 'Done.' } = result;
      return { content: typeof data === 'string' ? data : JSON.stringify(data) };
    },
  };
}
