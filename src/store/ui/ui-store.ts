// What the shell shows: panes, preferences, consent and the decision above the input.
import { create } from 'zustand';
import { desktopAPI } from '../../desktop-api.ts';
import { type Locale, type Translations, translations } from '../../texts/translations.ts';
import {
  type DesktopTheme,
  resolveTheme,
  type ShellTheme,
  type ThemeMode,
} from '../../tokens/index.ts';
import {
  type CreateCliConfigMeta,
  loadCreateCliConfigMeta,
  updateCreateCliConfigMeta,
} from './create-cli-config.ts';
import { createGateSlice, type GateSlice } from './gate-slice.ts';
import {
  DISCLAIMER_KEY,
  LOCALE_STORAGE_KEY,
  loadLocale,
  loadOnboardingPhase,
  loadShellTheme,
  loadThemeMode,
  ONBOARDING_KEY,
  type OnboardingPhase,
  PRIVACY_ACCEPTED_KEY,
  readPreference,
  SHELL_THEME_KEY,
  THEME_MODE_KEY,
  writePreference,
} from './preferences.ts';

export type CLISelection = Pick<CreateCliConfigMeta, 'cliId' | 'modelId'>;
export type ImKind = 'feishu' | 'wechat';

export interface UIState extends GateSlice {
  theme: DesktopTheme;
  themeMode: ThemeMode;
  locale: Locale;
  sidebarCollapsed: boolean;
  detailPanelOpen: boolean;
  selectedAgentId: string | null;
  selectedKivoId: string | null;
  addKivoModalOpen: boolean;
  editingAppId: string | null;
  kivoAgentSettingsOpen: boolean;
  onboardingPhase: OnboardingPhase;
  chatModeActive: boolean;
  shellThemeExperimental: boolean;
  shellTheme: ShellTheme;
  cliConfigured: boolean;
  cliSelection: CLISelection;
  settingsOpen: boolean;
  pendingImConfig: ImKind | null;
  marketplaceOpen: boolean;
  permissionDrawerAppId: string | null;
  privacyDialogOpen: boolean;
  privacyAccepted: boolean;
  marketplaceDisclaimerAccepted: boolean;

  setTheme(mode: ThemeMode): void;
  setLocale(locale: Locale): void;
  toggleSidebar(): void;
  toggleDetailPanel(): void;
  selectAgent(id: string | null): void;
  selectKivo(id: string | null): void;
  openAddKivoModal(): void;
  closeAddKivoModal(): void;
  setEditingAppId(id: string | null): void;
  openKivoAgentSettings(): void;
  closeKivoAgentSettings(): void;
  setCLISelection(selection: CLISelection): void;
  openSettings(): void;
  closeSettings(): void;
  openImConfig(kind: ImKind): void;
  clearPendingImConfig(): void;
  openMarketplace(): void;
  closeMarketplace(): void;
  openPermissionDrawer(appId: string): void;
  closePermissionDrawer(): void;
  setShellThemeExperimental(on: boolean): void;
  setShellTheme(shell: ShellTheme): void;
  setOnboardingPhase(phase: OnboardingPhase): void;
  enterChatMode(): void;
  exitChatMode(): void;
  openPrivacyDialog(): void;
  closePrivacyDialog(): void;
  acceptPrivacy(): void;
  syncPrivacyConsent(): Promise<void>;
  acceptMarketplaceDisclaimer(): void;
}

const MAIN_AGENT_ID = 'kivoagent-1';
const noPane = {
  selectedAgentId: null,
  selectedKivoId: null,
  editingAppId: null,
  kivoAgentSettingsOpen: false,
  settingsOpen: false,
  marketplaceOpen: false,
};

export const useUIStore = create<UIState>()((set, get, store) => {
  const themeMode = loadThemeMode();
  const shellTheme = loadShellTheme();
  const locale = loadLocale();
  const { cliId, modelId } = loadCreateCliConfigMeta();
  const privacyAccepted = Boolean(readPreference(PRIVACY_ACCEPTED_KEY));
  const consentGiven = { privacyAccepted: true, privacyDialogOpen: false };
  const applyShellTheme = (shell: ShellTheme, stored: string) => {
    writePreference(SHELL_THEME_KEY, stored);
    set((state) => ({
      shellTheme: shell,
      shellThemeExperimental: shell === 'shadcn',
      theme: resolveTheme(shell, state.themeMode),
    }));
  };
  const withAgentSelected = ({ selectedAgentId, selectedKivoId }: UIState) =>
    selectedAgentId || selectedKivoId ? {} : { selectedAgentId: MAIN_AGENT_ID };

  return {
    ...createGateSlice(set, get, store),
    theme: resolveTheme(shellTheme, themeMode),
    themeMode,
    locale,
    sidebarCollapsed: false,
    detailPanelOpen: false,
    selectedAgentId: MAIN_AGENT_ID,
    selectedKivoId: null,
    addKivoModalOpen: false,
    editingAppId: null,
    kivoAgentSettingsOpen: false,
    onboardingPhase: loadOnboardingPhase(),
    chatModeActive: false,
    shellThemeExperimental: shellTheme === 'shadcn',
    shellTheme,
    cliConfigured: true,
    cliSelection: { cliId, modelId },
    settingsOpen: false,
    pendingImConfig: null,
    marketplaceOpen: false,
    permissionDrawerAppId: null,
    privacyDialogOpen: !privacyAccepted,
    privacyAccepted,
    marketplaceDisclaimerAccepted: Boolean(readPreference(DISCLAIMER_KEY)),

    setTheme(mode) {
      writePreference(THEME_MODE_KEY, mode);
      set((state) => ({ themeMode: mode, theme: resolveTheme(state.shellTheme, mode) }));
    },
    setLocale(next) {
      writePreference(LOCALE_STORAGE_KEY, next);
      set({ locale: next });
    },
    toggleSidebar: () => set((state) => ({ sidebarCollapsed: !state.sidebarCollapsed })),
    toggleDetailPanel: () => set((state) => ({ detailPanelOpen: !state.detailPanelOpen })),

    selectAgent: (id) =>
      set((state) => ({ ...noPane, editingAppId: state.editingAppId, selectedAgentId: id })),
    selectKivo(id) {
      const from = get().selectedKivoId;
      set((state) => ({ ...noPane, editingAppId: state.editingAppId, selectedKivoId: id }));
      if (id !== null && id !== from) {
        window.dispatchEvent(new CustomEvent('qv:switch-app-input', { detail: { from, to: id } }));
      }
    },
    openAddKivoModal: () => set({ addKivoModalOpen: true }),
    closeAddKivoModal: () => set({ addKivoModalOpen: false }),
    setEditingAppId: (id) => set({ editingAppId: id }),

    openKivoAgentSettings: () =>
      set((state) => ({ kivoAgentSettingsOpen: true, ...withAgentSelected(state) })),
    closeKivoAgentSettings: () =>
      set((state) => ({ kivoAgentSettingsOpen: false, ...withAgentSelected(state) })),

    setCLISelection(selection) {
      updateCreateCliConfigMeta(selection);
      set({ cliSelection: selection, cliConfigured: true });
    },

    openSettings: () => set({ ...noPane, settingsOpen: true }),
    closeSettings: () =>
      set({ settingsOpen: false, kivoAgentSettingsOpen: false, selectedAgentId: MAIN_AGENT_ID }),
    openImConfig: (kind) => set({ ...noPane, settingsOpen: true, pendingImConfig: kind }),
    clearPendingImConfig: () => set({ pendingImConfig: null }),
    openMarketplace: () => set({ ...noPane, marketplaceOpen: true }),
    closeMarketplace: () => set({ marketplaceOpen: false, selectedAgentId: MAIN_AGENT_ID }),
    openPermissionDrawer: (appId) => set({ permissionDrawerAppId: appId }),
    closePermissionDrawer: () => set({ permissionDrawerAppId: null }),

    setShellThemeExperimental: (on) =>
      applyShellTheme(on ? 'shadcn' : 'default', on ? 'shadcn' : ''),
    setShellTheme: (shell) => applyShellTheme(shell, shell),
    setOnboardingPhase(phase) {
      writePreference(ONBOARDING_KEY, phase);
      set({ onboardingPhase: phase });
    },
    enterChatMode: () =>
      set({
        chatModeActive: true,
        selectedKivoId: null,
        editingAppId: null,
        selectedAgentId: MAIN_AGENT_ID,
      }),
    exitChatMode: () => set({ chatModeActive: false }),

    openPrivacyDialog: () => set({ privacyDialogOpen: true }),
    closePrivacyDialog: () => set({ privacyDialogOpen: false }),
    acceptPrivacy() {
      const acceptedAt = new Date().toISOString();
      writePreference(PRIVACY_ACCEPTED_KEY, acceptedAt);
      reportConsent(acceptedAt);
      set(consentGiven);
    },
    async syncPrivacyConsent() {
      const acceptedHere = readPreference(PRIVACY_ACCEPTED_KEY);
      try {
        const record = await desktopAPI()?.privacyGetConsent?.();
        if (record?.accepted) {
          const acceptedAt = record.acceptedAt ?? new Date().toISOString();
          writePreference(PRIVACY_ACCEPTED_KEY, acceptedAt);
          set(consentGiven);
          return;
        }
        if (record && acceptedHere) reportConsent(acceptedHere);
      } catch {
        // The main process didn't answer, so what was accepted here decides.
      }
      if (acceptedHere) set(consentGiven);
    },
    acceptMarketplaceDisclaimer() {
      writePreference(DISCLAIMER_KEY, new Date().toISOString());
      set({ marketplaceDisclaimerAccepted: true });
    },
  };
});

function reportConsent(acceptedAt: string): void {
  desktopAPI()
    ?.privacyAccept?.(acceptedAt)
    .catch(() => {});
}

/** The texts of the current language, for views. */
export const useT = (): Translations => translations[useUIStore((state) => state.locale)];
/** The same for stores and plain functions. */
export const getT = (): Translations => translations[useUIStore.getState().locale];
