// Two subsystems provide external tools to the engine, which accepts only one router.
import type { ToolRouter, ToolRouterInvokeContext } from '@kivostrell/kivoagent';

const defaultTimeoutMs = 30_000;

/** Combines two routers; the first wins if both offer the same tool name. */
export function composeToolRouters(
  first: ToolRouter | undefined,
  second: ToolRouter | undefined,
): ToolRouter | undefined {
  if (!first || !second) return first ?? second;
  const routers = [first, second];
  const findRouter = async (context: ToolRouterInvokeContext) => {
    for (const router of routers) {
      const tools = await router.listTools(context);
      if (tools.some((tool) => tool.name === context.name)) return router;
    }
    return undefined;
  };
  return {
    timeoutMs: Math.max(...routers.map((router) => router.timeoutMs ?? defaultTimeoutMs)),
    async listTools(context) {
      return (await Promise.all(routers.map((router) => router.listTools(context)))).flat();
    },
    async invokeTool(context) {
      const router = await findRouter(context);
      if (router) return router.invokeTool(context);
      return { content: `unknown external tool: ${context.name}`, isError: true };
    },
    describeMessage: async (context) => (await findRouter(context))?.describeMessage?.(context),
  };
}
