// An app's public tools, over MCP's HTTP transport: one JSON-RPC message per request, and no streams.
import { answerOutsideClient } from '../mcp-proxy/entry.ts';
import type { BridgeRequest } from './http.ts';

export async function servePublicTools({ appId, input, signal, response }: BridgeRequest) {
  if (response.req.method === 'GET') return void response.writeHead(405).end();
  // A notification has no id and gets no answer.
  if (input.id === undefined) return void response.writeHead(202).end();
  return { jsonrpc: '2.0', id: input.id, ...(await answerOutsideClient(appId, input, signal)) };
}
