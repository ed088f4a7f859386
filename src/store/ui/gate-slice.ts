// The gate (the one decision shown in place of the chat's input) and the consent dialog.
import type { StateCreator } from 'zustand';
import type { ResolvedCap } from '../../../contracts/capabilities/registry.ts';
import type { McpManifestLite } from '../../../contracts/mcp-export/declaration-lite.ts';
import { translators } from '../../texts/catalog.ts';
import type { UIState } from './ui-store.ts';

export interface ActiveGateOption {
  id: string;
  label: string;
  hasInput?: boolean;
  inputPlaceholder?: string;
  variant?: 'default' | 'danger';
}

export interface ActiveGateData {
  id: string;
  type: 'pause' | 'confirm' | 'permission' | 'command-approval';
  title: string;
  detail?: string[];
  options: ActiveGateOption[];
  defaultIndex?: number;
  /** Seconds until the gate answers itself. */
  countdown?: number;
  meta?: Record<string, unknown>;
}

export interface CapabilityConsentRequest {
  appId?: string;
  appName: string;
  appVersion: string;
  source: 'file-import' | 'marketplace' | 'ai-generated' | 'preset' | 'unknown';
  capabilities: readonly ResolvedCap[];
  /** The tools that it offers, if the user has to approve them too. */
  mcp?: McpManifestLite | undefined;
}

export interface CapabilityConsentResult {
  approved: boolean;
  grants: string[];
}

type Pending<Request, Result> = (Request & { resolve: (result: Result) => void }) | null;

export interface GateSlice {
  activeGate: ActiveGateData | null;
  /** The label that the chat shows for each answered or cancelled gate. */
  respondedGates: Record<string, string>;
  pendingCapabilityConsent: Pending<CapabilityConsentRequest, CapabilityConsentResult>;

  setActiveGate(gate: ActiveGateData): void;
  clearActiveGate(): void;
  markGateResponded(id: string, label: string): void;
  clearRespondedGate(id: string): void;
  requestCapabilityConsent(request: CapabilityConsentRequest): Promise<CapabilityConsentResult>;
  clearCapabilityConsent(): void;
}

export const createGateSlice: StateCreator<UIState, [], [], GateSlice> = (set, get) => ({
  activeGate: null,
  respondedGates: {},
  pendingCapabilityConsent: null,

  setActiveGate: (gate) =>
    set((state) => ({
      activeGate: gate,
      respondedGates:
        state.activeGate?.id === gate.id ? state.respondedGates : cancelledUnlessAnswered(state),
    })),
  clearActiveGate: () =>
    set((state) => ({ activeGate: null, respondedGates: cancelledUnlessAnswered(state) })),

  markGateResponded: (id, label) =>
    set(({ respondedGates }) => ({ respondedGates: { ...respondedGates, [id]: label } })),
  clearRespondedGate: (id) =>
    set((state) => {
      if (!(id in state.respondedGates)) return state;
      const { [id]: _label, ...respondedGates } = state.respondedGates;
      return { respondedGates };
    }),

  requestCapabilityConsent(request) {
    get().clearCapabilityConsent();
    return new Promise((resolve) => set({ pendingCapabilityConsent: { ...request, resolve } }));
  },
  clearCapabilityConsent() {
    get().pendingCapabilityConsent?.resolve({ approved: false, grants: [] });
    set({ pendingCapabilityConsent: null });
  },
});

function cancelledUnlessAnswered({ activeGate, respondedGates, locale }: UIState) {
  if (!activeGate || activeGate.id in respondedGates) return respondedGates;
  return { ...respondedGates, [activeGate.id]: translators[locale]('bridge.decisionCancelled') };
}
