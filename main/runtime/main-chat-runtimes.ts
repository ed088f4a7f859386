// The runtimes that can serve the main chat. The choice lasts until the program ends.
import type {
  MainChatRuntimeDescriptor,
  MainChatRuntimeId,
  MainChatRuntimeRegistryState,
} from '../../contracts/ipc/runtime.ts';
import { handle } from '../ipc/registry.ts';

const runtimes: MainChatRuntimeDescriptor[] = [
  {
    id: 'kivoagent',
    label: 'KivoAgent Engine',
    status: 'available',
    capabilities: ['chat', 'tools', 'skills', 'memory', 'knowledge', 'create-handoff'],
  },
  {
    id: 'claude-agent-sdk',
    label: 'Claude Agent SDK Runtime',
    status: 'experimental',
    capabilities: ['chat', 'tools', 'mcp', 'memory-read'],
  },
];

let active: MainChatRuntimeId = 'kivoagent';

const getMainChatRuntimeState = (): MainChatRuntimeRegistryState =>
  structuredClone({ active, runtimes });

function setMainChatRuntime(id: MainChatRuntimeId): MainChatRuntimeRegistryState {
  const runtime = runtimes.find((one) => one.id === id);
  if (!runtime) throw new Error(`Unknown main chat runtime: ${id}`);
  if (runtime.status === 'unavailable') throw new Error(`Main chat runtime unavailable: ${id}`);
  active = id;
  return getMainChatRuntimeState();
}

export function registerMainChatRuntimeIPC(): void {
  handle('main-chat-runtime:get-state', () => ({ ok: true, data: getMainChatRuntimeState() }));
  handle('main-chat-runtime:set-active', (id) => ({ ok: true, data: setMainChatRuntime(id) }));
}
