// Serves an app's public tools to outside MCP clients, once the user has let the first one in.
import type { ToolCallError } from '../../contracts/ipc/app-tools.ts';
import { toolsOf } from '../../contracts/mcp-export/declaration-lite.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { callToolWithConsent } from './consented-call.ts';
import { METHOD_NOT_FOUND, REFUSED } from './errors.ts';
import { admitOutsideClient } from './exposure.ts';
import { MCP_PROTOCOL_VERSION } from './server-manager.ts';
import type { RpcReply } from './server-process.ts';
import { readProviders } from './tool-declarations.ts';

const failure = (code: number, message: string): RpcReply => ({ error: { code, message } });

/** Answers one JSON-RPC request. There are no sessions, so every request has to be admitted. */
export async function answerOutsideClient(
  appId: string,
  { method, params: given }: Record<string, unknown>,
  signal: AbortSignal,
): Promise<RpcReply> {
  const params = isRecord(given) ? given : {};
  const app = getShadowEntry(appId);
  const { publicProvides: providers } = readProviders(resolveActiveDir(appId));
  if (!app || providers.length === 0) return failure(REFUSED, `${appId} has no public tools`);

  const client = isRecord(params.clientInfo) ? params.clientInfo.name : undefined;
  const hint = isText(client) ? { externalClientHint: client.slice(0, 100) } : {};
  if (
    !(await admitOutsideClient({ appId, appName: nameOfApp(appId), providers, ...hint }, signal))
  ) {
    return failure(REFUSED, 'the user refused the connection');
  }

  const tools = toolsOf(providers);
  switch (method) {
    case 'initialize': {
      const serverInfo = { name: appId, version: app.app_version };
      const capabilities = { tools: {} };
      return { result: { protocolVersion: MCP_PROTOCOL_VERSION, capabilities, serverInfo } };
    }
    case 'ping':
      return { result: {} };
    case 'tools/list': {
      const listed = tools.map(({ name, description, inputSchema }) => ({
        name,
        description,
        inputSchema: { ...inputSchema, type: 'object' },
      }));
      return { result: { tools: listed } };
    }
    case 'tools/call': {
      const toolName = tools.find(({ name }) => name === params.name)?.name;
      if (!toolName) return failure(METHOD_NOT_FOUND, 'there is no such public tool');
      const args = isRecord(params.arguments) ? params.arguments : {};
      const caller = { kind: 'outside' } as const;
      const outcome = await callToolWithConsent({ appId, toolName, args, caller, signal });
      return { result: outcome.ok ? toToolResult(outcome.result) : toErrorResult(outcome.error) };
    }
    default:
      return failure(METHOD_NOT_FOUND, 'Method not found');
  }
}

/** A server's result has the protocol's shape already; a page answers with any value. */
function toToolResult(result: unknown): object {
  if (isRecord(result) && Array.isArray(result.content)) return result;
  const text = typeof result === 'string' ? result : JSON.stringify(result ?? null);
  return { content: [{ type: 'text', text }] };
}

function toErrorResult({ code, message }: ToolCallError): object {
  return { ...toToolResult(`${code}: ${message}`), isError: true };
}
