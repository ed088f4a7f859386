// The agents that the shell shows. There is one: the engine's.
import { create } from 'zustand';
import { MAIN_CHAT_BUCKET } from './chat/message.ts';

export interface AgentState {
  id: string;
  name: string;
  desc: string;
  color: string;
  status: string;
  pinned: boolean;
  provider: string;
}

/** A node of the declarative UI that an agent can show as its workspace. */
export interface JsonSpecNode {
  type: string;
  props?: Record<string, unknown>;
  children?: JsonSpecNode[];
}

interface AgentStore {
  agents: AgentState[];
  workspaces: Record<string, JsonSpecNode | null>;
  setAgents(agents: AgentState[]): void;
  addAgent(agent: AgentState): void;
  removeAgent(id: string): void;
  renameAgent(id: string, name: string): void;
  setWorkspace(agentId: string, spec: JsonSpecNode | null): void;
}

const DEFAULT_AGENTS: AgentState[] = [
  {
    id: MAIN_CHAT_BUCKET,
    name: 'KivoStrell',
    desc: 'Local AI',
    color: '#F59E0B',
    status: 'waiting',
    pinned: true,
    provider: 'kivoagent',
  },
];

export const useAgentStore = create<AgentStore>()((set, get) => ({
  agents: DEFAULT_AGENTS,
  workspaces: {},
  setAgents: (agents) => set({ agents }),
  addAgent: (agent) => set({ agents: [...get().agents, agent] }),
  removeAgent: (id) => set({ agents: get().agents.filter((agent) => agent.id !== id) }),
  renameAgent: (id, name) =>
    set({ agents: get().agents.map((agent) => (agent.id === id ? { ...agent, name } : agent)) }),
  setWorkspace: (agentId, spec) => set({ workspaces: { ...get().workspaces, [agentId]: spec } }),
}));
