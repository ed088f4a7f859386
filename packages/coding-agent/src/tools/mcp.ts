// Offers the tools of MCP servers, which run as child processes, as `mcp__<server>__<tool>`.
import { shorten, type ToolOutput } from '@kivostrell/kivoagent/tools/tool';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { type CallToolResult, Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import type { McpServerConfig } from '../options.ts';
import type { AgentTool } from './tool.ts';

export interface McpConnection {
  name: string;
  status: 'connected' | 'failed';
  tools: AgentTool[];
  close(): Promise<void>;
}

interface McpSettings {
  cwd: string;
  /** Plan mode: only tools that declare themselves read-only are offered. */
  isReadOnly: boolean;
  signal: AbortSignal;
  warn(text: string): void;
}

const connectTimeoutMs = 30_000;
/** Interacting with an app may take up to 15 minutes. */
const callTimeoutMs = 960_000;

/** Never rejects: the agent works on without a server that fails to start. */
export async function connectMcpServer(
  name: string,
  { command, args = [], env = {} }: McpServerConfig,
  { cwd, isReadOnly, signal, warn }: McpSettings,
): Promise<McpConnection> {
  const client = new Client({ name: 'kivostrell-coding-agent', version: '0.1.0' });
  const transport = new StdioClientTransport({ command, args, env, cwd, stderr: 'pipe' });
  transport.stderr?.on('data', (chunk) => warn(`[mcp:${name}] ${chunk}`));
  const close = () => transport.close();
  try {
    const limits = { signal, timeout: connectTimeoutMs };
    await client.connect(transport, limits);
    const { tools } = await client.listTools(undefined, limits);
    const offered = tools.filter((tool) => !isReadOnly || tool.annotations?.readOnlyHint);
    return {
      name,
      status: 'connected',
      close,
      tools: offered.map((tool) => ({
        definition: {
          name: `mcp__${name}__${tool.name}`.replace(/[^\w-]/g, '_'),
          description: tool.description ?? '',
          inputSchema: tool.inputSchema,
        },
        phase: 'executing',
        async run(input, call) {
          const request = { name: tool.name, arguments: input as Record<string, unknown> };
          const options = { signal: call.signal, timeout: callTimeoutMs };
          return outputOf(await client.callTool(request, options));
        },
      })),
    };
  } catch (error) {
    warn(`[mcp:${name}] the server did not start: ${messageOf(error)}\n`);
    await close();
    return { name, status: 'failed', tools: [], close };
  }
}

function outputOf({ content, structuredContent, isError }: CallToolResult): ToolOutput {
  const texts = content.flatMap((block) => {
    if (block.type === 'image') return [];
    return block.type === 'text' ? block.text : JSON.stringify(block);
  });
  return {
    content: shorten(texts.join('\n') || JSON.stringify(structuredContent) || '(no text)'),
    isError: isError === true,
    images: content.flatMap((block) =>
      block.type === 'image' ? { mediaType: block.mimeType, data: block.data } : [],
    ),
  };
}
