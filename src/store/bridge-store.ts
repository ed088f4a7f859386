// State of the engine and of the run in flight. The operations on it are in `src/bridge`.
import type { OpPhase } from '@kivostrell/kivoagent/events';
import { create } from 'zustand';
import type { UiEngineState, UiEngineStatus } from '../../contracts/engine/status.ts';
import type { RuntimeMetadata } from '../../contracts/ipc/engine.ts';

type EngineStatus = 'idle' | 'starting' | 'running' | 'error';

export interface ToolUseEntry {
  name: string;
  detail?: string;
  phase: 'start' | 'update' | 'result';
  isError?: boolean;
  /** The confirmation that the call asked for. It can differ from the call's own id. */
  gateId?: string;
}

interface PendingInputRequest {
  inputId: string;
  appId: string;
  agentId: string;
  title?: string;
  description?: string;
}

export interface KivoAgentBridgeState {
  engineStatus: EngineStatus;
  engineUiState: UiEngineState;
  engineLastStartError: UiEngineStatus['lastStartError'] | null;
  /** A model route has been set up. Assumed true until the first start finds none. */
  configured: boolean;
  sending: boolean;
  typing: boolean;
  errorMessage: string | null;
  totalTokens: number;
  estimatedCostUsd: number;
  currentTool: string | null;
  toolUseStatus: Record<string, ToolUseEntry> | null;
  runPhase: OpPhase | null;
  runElapsedMs: number;
  contextPct: number;
  contextMeta: RuntimeMetadata | null;
  connectionState: 'connected' | 'reconnecting' | 'degraded' | 'offline';
  chatMode: 'basic' | 'advanced';
  activeGateId: string | null;
  /** The chat that owns the gate; other panes ignore it. */
  activeGateAgentId: string | null;
  /** The last permission requested since this page loaded. Stored requests count as closed. */
  livePermissionId: string | null;
  cancelling: boolean;
  pausedForUser: boolean;
  pendingInputRequest: PendingInputRequest | null;
  activeAppId: string | null;
  resumableAppId: string | null;
  /** The apps that have passed their check since the user's last message. */
  checkedAppIds: readonly string[];
  /** The chat of the run in flight. */
  activeAgentId: string;
  /** Incremented whenever the stored route changes. The next run gives it to the engine if they differ. */
  _configVersion: number;
  _engineConfigVersion: number;
}

/** The per-run state, as it is while no run is in flight. */
export const noRun = {
  runElapsedMs: 0,
  sending: false,
  typing: false,
  currentTool: null,
  toolUseStatus: null,
  runPhase: null,
  activeAgentId: '',
  activeGateId: null,
  activeGateAgentId: null,
} satisfies Partial<KivoAgentBridgeState>;

/** The state that belongs to the conversation and survives a reload. */
export const pickConversationState = (state: KivoAgentBridgeState) => ({
  chatMode: state.chatMode,
  activeAppId: state.activeAppId,
  resumableAppId: state.resumableAppId,
  checkedAppIds: state.checkedAppIds,
  pausedForUser: state.pausedForUser,
  pendingInputRequest: state.pendingInputRequest,
  activeGateId: state.activeGateId,
  activeGateAgentId: state.activeGateAgentId,
  totalTokens: state.totalTokens,
  estimatedCostUsd: state.estimatedCostUsd,
  contextPct: state.contextPct,
});

export const useKivoAgentBridge = create<KivoAgentBridgeState>()(() => ({
  ...noRun,
  engineStatus: 'idle',
  engineUiState: 'no-engine',
  engineLastStartError: null,
  configured: true,
  errorMessage: null,
  totalTokens: 0,
  estimatedCostUsd: 0,
  contextPct: 0,
  contextMeta: null,
  connectionState: 'reconnecting',
  chatMode: 'basic',
  livePermissionId: null,
  cancelling: false,
  pausedForUser: false,
  pendingInputRequest: null,
  activeAppId: null,
  resumableAppId: null,
  checkedAppIds: [],
  _configVersion: 0,
  _engineConfigVersion: 0,
}));

const set = useKivoAgentBridge.setState;

export const setConfigured = (configured: boolean) => set({ configured });
export const setChatMode = (chatMode: KivoAgentBridgeState['chatMode']) => set({ chatMode });
export const bumpConfigVersion = () =>
  set(({ _configVersion }) => ({ _configVersion: _configVersion + 1 }));

/** The connection state that an engine state implies. The other states leave it unchanged. */
const connections: Partial<Record<UiEngineState, KivoAgentBridgeState['connectionState']>> = {
  ready: 'connected',
  'auth-failed': 'offline',
  'provider-unreachable': 'offline',
  'unknown-error': 'degraded',
};

export function mirrorEngineStatus(status: UiEngineStatus): void {
  if (typeof status?.state !== 'string') return;
  const isLost =
    status.state === 'no-engine' && useKivoAgentBridge.getState().engineStatus === 'running';
  const connectionState = isLost ? 'offline' : connections[status.state];
  set({
    ...(connectionState && { connectionState }),
    engineUiState: status.state,
    engineLastStartError: status.lastStartError ?? null,
    // The next message restarts the engine.
    ...(isLost && { engineStatus: 'idle' }),
  });
}
