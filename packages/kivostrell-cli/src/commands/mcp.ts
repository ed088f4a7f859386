import { followSystemProxy } from '@kivostrell/coding-agent/system-proxy';
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { CLI_VERSION } from '../../../../contracts/authoring/commands.ts';
import { CliError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { registerAppTools } from '../mcp/app-tools.ts';
import { registerTodoTool } from '../mcp/todo-tool.ts';
import { registerWebTools } from '../mcp/web-tools.ts';

/** The process lives until its input ends. */
export const mcp: Run = async (args) => {
  const { env } = process;
  const appId = args.text('--app-id') || env.KIVOSTRELL_TARGET_APP_ID;
  if (!appId) {
    throw new CliError('E_NO_TARGET', 'KIVOSTRELL_TARGET_APP_ID is required for authoring MCP');
  }
  followSystemProxy();
  const server = new McpServer({ name: 'kivostrell', version: CLI_VERSION });
  registerWebTools(server);
  registerAppTools(server, { appId, dir: env.KIVOSTRELL_AUTHORING_CWD || process.cwd() });
  registerTodoTool(server, env);
  await server.connect(new StdioServerTransport());
  return undefined;
};
