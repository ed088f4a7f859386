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
  /** What the installed version lacks, for an update. */
  added?: readonly string[] | undefined;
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
  /** They are shown one by one, as soon as the place of the active gate is free. */
  waitingGates: readonly ActiveGateData[];
  /** The label that the chat shows for each answered or cancelled gate. */
  respondedGates: Record<string, string>;
  pendingCapabilityConsent: Pending<CapabilityConsentRequest, CapabilityConsentResult>;

  /** Shows the gate once no other one is being answered. `setActiveGate` would cancel that one. */
  askInTurn(gate: ActiveGateData): void;
  /** Closes the gates that have lost their purpose, shown or waiting. */
  closeGates(hasEnded: (gate: ActiveGateData) => boolean): void;
  setActiveGate(gate: ActiveGateData): void;
  clearActiveGate(): void;
  markGateResponded(id: string, label: string): void;
  clearRespondedGate(id: string): void;
  requestCapabilityConsent(request: CapabilityConsentRequest): Promise<CapabilityConsentResult>;
  clearCapabilityConsent(): void;
}

export const createGateSlice: StateCreator<UIState, [], [], GateSlice> = (set, get) => ({
  activeGate: null,
  waitingGates: [],
  respondedGates: {},
  pendingCapabilityConsent: null,

  askInTurn(gate) {
    const { activeGate, waitingGates } = get();
    if (!activeGate || activeGate.id === gate.id) return get().setActiveGate(gate);
    const others = waitingGates.filter(({ id }) => id !== gate.id);
    if (isUrgent(gate) && !isUrgent(activeGate) && !isUserInGate()) {
      // The open gate holds nothing up and may stay for days. It comes back afterwards.
      set({ activeGate: gate, waitingGates: [...others, activeGate] });
    } else set({ waitingGates: [...others, gate] });
  },
  closeGates(hasEnded) {
    const { activeGate, waitingGates, clearActiveGate } = get();
    set({ waitingGates: waitingGates.filter((gate) => !hasEnded(gate)) });
    if (activeGate && hasEnded(activeGate)) clearActiveGate();
  },

  setActiveGate: (gate) =>
    set((state) => ({
      activeGate: gate,
      respondedGates:
        state.activeGate?.id === gate.id ? state.respondedGates : cancelledUnlessAnswered(state),
    })),
  clearActiveGate: () =>
    set((state) => {
      const { waitingGates } = state;
      const next = waitingGates.find(isUrgent) ?? waitingGates[0] ?? null;
      return {
        activeGate: next,
        waitingGates: waitingGates.filter((gate) => gate !== next),
        respondedGates: cancelledUnlessAnswered(state),
      };
    }),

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

/** A tool call or a program waits for the answer. */
export const isUrgent = ({ type }: ActiveGateData) =>
  type === 'confirm' || type === 'command-approval';

/** The user may be typing an answer. */
const isUserInGate = () =>
  Boolean(globalThis.document?.querySelector('[data-decision]:focus-within'));

function cancelledUnlessAnswered({ activeGate, respondedGates, locale }: UIState) {
  if (!activeGate || activeGate.id in respondedGates) return respondedGates;
  return { ...respondedGates, [activeGate.id]: translators[locale]('bridge.decisionCancelled') };
}
