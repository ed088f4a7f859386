// What the shell knows of the engine and of the one run in flight. The operations stand beside it:
// `engine-start`, `send-message`, `run-dispatch` and `event-listener`.
import type { OpPhase } from '@kivostrell/kivoagent/events';
import { create } from 'zustand';
import type { UiEngineState, UiEngineStatus } from '../../contracts/engine/status.ts';
import type { RuntimeMetadata } from '../../contracts/ipc/engine.ts';

export type EngineStatus = 'idle' | 'starting' | 'running' | 'error';

export interface ToolUseEntry {
  name: string;
  detail?: string;
  phase: 'start' | 'update' | 'result';
  isError?: boolean;
}

export interface PendingInputRequest {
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
  /** A model route has been set up. Taken for granted until the first start finds none. */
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
  cancelling: boolean;
  pausedForUser: boolean;
  pendingInputRequest: PendingInputRequest | null;
  activeAppId: string | null;
  resumableAppId: string | null;
  /** The chat of the run in flight. */
  activeAgentId: string;
  /** Raised whenever the stored route changes; a run restarts the engine when the two differ. */
  _configVersion: number;
  _engineConfigVersion: number;
}

/** What belongs to one run and is gone with it. */
export const noRun = {
  sending: false,
  typing: false,
  currentTool: null,
  toolUseStatus: null,
  runPhase: null,
  activeAgentId: '',
  activeGateId: null,
  activeGateAgentId: null,
} satisfies Partial<KivoAgentBridgeState>;

/** What belongs to the talk, and so outlives the page. */
export const pickTalkState = (state: KivoAgentBridgeState) => ({
  chatMode: state.chatMode,
  activeAppId: state.activeAppId,
  resumableAppId: state.resumableAppId,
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
  runElapsedMs: 0,
  contextPct: 0,
  contextMeta: null,
  connectionState: 'reconnecting',
  chatMode: 'basic',
  cancelling: false,
  pausedForUser: false,
  pendingInputRequest: null,
  activeAppId: null,
  resumableAppId: null,
  _configVersion: 0,
  _engineConfigVersion: 0,
}));

const set = useKivoAgentBridge.setState;

export const setConfigured = (configured: boolean) => set({ configured });
export const setChatMode = (chatMode: KivoAgentBridgeState['chatMode']) => set({ chatMode });
export const bumpConfigVersion = () =>
  set(({ _configVersion }) => ({ _configVersion: _configVersion + 1 }));
