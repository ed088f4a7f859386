// Which pane, panel or drawer the shell shows.
import type { StateCreator } from 'zustand';

export type ImKind = 'feishu' | 'wechat';

export interface NavigationSlice {
  sidebarCollapsed: boolean;
  detailPanelOpen: boolean;
  selectedAgentId: string | null;
  selectedAppId: string | null;
  addKivoModalOpen: boolean;
  editingAppId: string | null;
  /** The editor of that app is out of sight. */
  editorCollapsed: boolean;
  kivoAgentSettingsOpen: boolean;
  chatModeActive: boolean;
  settingsOpen: boolean;
  pendingImConfig: ImKind | null;
  marketplaceOpen: boolean;
  permissionDrawerAppId: string | null;

  toggleSidebar(): void;
  toggleDetailPanel(): void;
  selectAgent(id: string | null): void;
  selectKivo(id: string | null): void;
  openAddKivoModal(): void;
  closeAddKivoModal(): void;
  setEditingAppId(id: string | null): void;
  openKivoAgentSettings(): void;
  closeKivoAgentSettings(): void;
  openSettings(): void;
  closeSettings(): void;
  openImConfig(kind: ImKind): void;
  clearPendingImConfig(): void;
  openMarketplace(): void;
  closeMarketplace(): void;
  openPermissionDrawer(appId: string): void;
  closePermissionDrawer(): void;
  enterChatMode(): void;
  exitChatMode(): void;
}

const MAIN_AGENT_ID = 'kivoagent-1';
const noPane = {
  selectedAgentId: null,
  selectedAppId: null,
  editingAppId: null,
  kivoAgentSettingsOpen: false,
  settingsOpen: false,
  marketplaceOpen: false,
};

const pages = ['settingsOpen', 'kivoAgentSettingsOpen', 'marketplaceOpen'] as const;

/**
 * The id of the app on the screen, the name of another page, or "chat". Once it has changed, the user has
 * turned to something else, and work that ends must not take them back.
 */
export const placeShown = (state: NavigationSlice): string =>
  state.selectedAppId ?? pages.find((page) => state[page]) ?? 'chat';

const withAgentSelected = ({ selectedAgentId, selectedAppId }: NavigationSlice) =>
  selectedAgentId || selectedAppId ? {} : { selectedAgentId: MAIN_AGENT_ID };

export const createNavigationSlice: StateCreator<NavigationSlice> = (set, get) => ({
  ...noPane,
  selectedAgentId: MAIN_AGENT_ID,
  editorCollapsed: false,
  sidebarCollapsed: false,
  detailPanelOpen: false,
  addKivoModalOpen: false,
  chatModeActive: false,
  pendingImConfig: null,
  permissionDrawerAppId: null,

  toggleSidebar: () => set((state) => ({ sidebarCollapsed: !state.sidebarCollapsed })),
  toggleDetailPanel: () => set((state) => ({ detailPanelOpen: !state.detailPanelOpen })),

  selectAgent: (id) =>
    set((state) => ({ ...noPane, editingAppId: state.editingAppId, selectedAgentId: id })),
  selectKivo(id) {
    const from = get().selectedAppId;
    set((state) => ({ ...noPane, editingAppId: state.editingAppId, selectedAppId: id }));
    if (id !== null && id !== from) {
      window.dispatchEvent(new CustomEvent('qv:switch-app-input', { detail: { from, to: id } }));
    }
  },
  openAddKivoModal: () => set({ addKivoModalOpen: true }),
  closeAddKivoModal: () => set({ addKivoModalOpen: false }),
  setEditingAppId: (id) => set({ editingAppId: id, editorCollapsed: false }),

  openKivoAgentSettings: () =>
    set((state) => ({ kivoAgentSettingsOpen: true, ...withAgentSelected(state) })),
  closeKivoAgentSettings: () =>
    set((state) => ({ kivoAgentSettingsOpen: false, ...withAgentSelected(state) })),

  openSettings: () => set({ ...noPane, settingsOpen: true }),
  closeSettings: () =>
    set({ settingsOpen: false, kivoAgentSettingsOpen: false, selectedAgentId: MAIN_AGENT_ID }),
  openImConfig: (kind) => set({ ...noPane, settingsOpen: true, pendingImConfig: kind }),
  clearPendingImConfig: () => set({ pendingImConfig: null }),
  openMarketplace: () => set({ ...noPane, marketplaceOpen: true }),
  closeMarketplace: () => set({ marketplaceOpen: false, selectedAgentId: MAIN_AGENT_ID }),
  openPermissionDrawer: (appId) => set({ permissionDrawerAppId: appId }),
  closePermissionDrawer: () => set({ permissionDrawerAppId: null }),

  enterChatMode: () =>
    set({
      chatModeActive: true,
      selectedAppId: null,
      editingAppId: null,
      selectedAgentId: MAIN_AGENT_ID,
    }),
  exitChatMode: () => set({ chatModeActive: false }),
});
