// The agent transport's channel. Pages reach it through `__kivostrellAgentIpc`, not `desktopAPI`.
export interface AgentHostSends {
  'kivostrell.agent': (frame: unknown) => void;
}

declare module './index.ts' {
  interface Sends extends AgentHostSends {}
}
