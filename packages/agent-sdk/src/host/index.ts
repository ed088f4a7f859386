export type { ChatMessage, ToolInvokeResult } from '../transcript.ts';
export { AgentHost } from './agent-host.ts';
export { SessionRunContext } from './host-session.ts';
export type {
  AgentHostOptions,
  AgentPeer,
  BrowserTaskEvent,
  HostOwnedTool,
  HostOwnedToolContext,
  HostOwnedToolProvider,
  SessionRecord,
} from './interface.ts';
