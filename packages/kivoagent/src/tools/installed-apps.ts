// Tools exported by installed apps. The desktop lists them and executes the calls.
import { randomUUID } from 'node:crypto';
import type { EngineOptions, McpMessage, McpToolEntry } from '../interface.ts';
import { type EngineTool, failed, shorten, type ToolCall, type ToolReply } from './tool.ts';

const message = (channel: string): McpMessage => ({
  v: 1,
  id: randomUUID(),
  ts: new Date().toISOString(),
  channel,
});

interface AppTool extends McpToolEntry {
  appId: string;
}

export class InstalledAppTools {
  readonly #host: EngineOptions;
  readonly #tools = new Map<string, AppTool[]>();
  readonly #stop: () => void;

  constructor(host: EngineOptions) {
    this.#host = host;
    const stopEvents = host.mcpIpcTransport?.onEvent((event) => {
      if (event.channel === 'app:uninstalled') this.#tools.delete(event.app_id);
      else this.#load(event.app_id);
    });
    this.#stop = () => {
      stopEvents?.();
      host.mcpIpcTransport?.close();
    };
  }

  /** Lists the tools of all apps, or of one app. */
  list(appId?: string): EngineTool[] {
    const tools = appId ? (this.#tools.get(appId) ?? []) : [...this.#tools.values()].flat();
    return tools.map((tool) => ({
      definition: {
        name: toolName(tool),
        description: `${tool.description} (of the app ${tool.appId})`,
        inputSchema: tool.input_schema,
      },
      phase: 'executing',
      run: (input, call) => this.#call(tool, input, call),
    }));
  }

  close(): void {
    this.#stop();
  }

  async #load(appId: string) {
    try {
      const request = { ...message('apps:get_tools'), app_id: appId };
      const reply = await this.#host.mcpIpcTransport?.sendAppsGetTools(request);
      const tools = reply?.tools ?? [];
      this.#tools.set(
        appId,
        tools.map((tool) => ({ ...tool, appId })),
      );
    } catch (error) {
      console.warn(`[kivoagent] the tools of ${appId} cannot be listed:`, error);
    }
  }

  async #call(tool: AppTool, input: unknown, call: ToolCall): Promise<ToolReply> {
    const refusal = await this.#findRefusal(tool, input, call);
    if (refusal) return failed(refusal);
    const { invokeTransport, mcpIpcTransport } = this.#host;
    if (invokeTransport) {
      const reply = await invokeTransport.sendInvoke(
        {
          invokeId: randomUUID(),
          toolName: `${tool.appId}.${tool.tool_name}`,
          args: input,
          timestamp: Date.now(),
        },
        call.signal,
      );
      if (reply.state === 'ok') return textOf(reply.result);
      if (reply.state === 'recovering') return failed('The app is starting again. Try once more.');
      return failed(reply.error?.message ?? 'The app gave no answer.');
    }
    const reply = await mcpIpcTransport?.sendToolCall({
      ...message('tool:call'),
      app_id: tool.appId,
      tool_name: tool.tool_name,
      args: input as Record<string, unknown>,
    });
    return reply?.ok
      ? textOf(reply.result)
      : failed(reply?.error?.message ?? 'The app gave no answer.');
  }

  /**
   * Asks for approval before an app tool writes or executes. Returns the reason if it is refused.
   */
  async #findRefusal(tool: AppTool, input: unknown, call: ToolCall): Promise<string | undefined> {
    const kind = tool.kind ?? 'write';
    if (kind === 'read') return undefined;
    const handle = this.#host.inlineConfirmHandle;
    const { canConfirm, op, preauthorizedTools } = call.request;
    if (preauthorizedTools?.includes(tool.tool_name)) return undefined;
    const isSeen = canConfirm || (op === 'app-chat' && !preauthorizedTools);
    if (!handle || !isSeen) {
      return `${tool.tool_name} changes something, and nobody is there to allow it.`;
    }
    const decision = await handle.request(
      {
        toolUseId: call.toolCallId,
        appId: tool.appId,
        toolName: tool.tool_name,
        kind,
        argsSummary: shorten(JSON.stringify(input) ?? '', 500),
        op: op === 'app-chat' ? 'app-chat' : 'chat',
      },
      call.signal,
    );
    return decision.outcome === 'approved'
      ? undefined
      : `The user did not allow ${tool.tool_name}${decision.reason ? `: ${decision.reason}` : ''}.`;
  }
}

/** Providers accept at most 64 letters, digits, `_` and `-` in a tool name. */
function toolName({ appId, tool_name }: AppTool): string {
  const owner = appId.split('.').at(-1) ?? appId;
  return `${owner}__${tool_name}`.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 64);
}

const textOf = (result: unknown) =>
  shorten(typeof result === 'string' ? result : (JSON.stringify(result) ?? 'Done.'));
