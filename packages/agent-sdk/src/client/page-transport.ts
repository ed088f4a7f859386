import {
  type AgentIpcShim,
  createDesktopIpcClient,
  type Transport,
} from '../transport/ipc-client.ts';

let transport: Transport | undefined;

/** The page's one transport, created on first use. Throws outside the desktop. */
export function getTransport(): Transport {
  const { __kivostrellAgentIpc: ipc } = globalThis as { __kivostrellAgentIpc?: AgentIpcShim };
  if (!ipc) throw new Error('NO_TRANSPORT: agents are only available inside the desktop');
  transport ??= createDesktopIpcClient(ipc);
  return transport;
}
