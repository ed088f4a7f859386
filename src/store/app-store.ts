// The apps that the shell knows. None can be installed yet, so the list is empty.
import { create } from 'zustand';

export interface KivoAppEntry {
  package: {
    /** `name` may be a text for each language. */
    manifest: { id: string; name: string | Record<string, string>; [field: string]: unknown };
  };
  status: 'active' | 'draft' | 'corrupted';
  /** Empty for a draft. */
  installedAt: string;
  updatedAt: string;
}

interface AppState {
  apps: KivoAppEntry[];
  getApp(appId: string): KivoAppEntry | undefined;
  isDraftApp(appId: string): boolean;
}

export const useAppStore = create<AppState>()((_set, get) => ({
  apps: [],
  getApp: (appId) => get().apps.find((app) => app.package.manifest.id === appId),
  isDraftApp: (appId) => get().getApp(appId)?.status === 'draft',
}));
