export { AGENT_CHANNEL, type TransportFrame } from './frames.ts';
export {
  type AgentIpcShim,
  createDesktopIpcClient,
  type RequestOptions,
  type Transport,
} from './ipc-client.ts';
export { DesktopIpcHost, type Peer } from './ipc-host.ts';
