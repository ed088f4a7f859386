// The apps that the shell knows. None can be installed yet, so the list is empty.
import { create } from 'zustand';

export interface KivoAppEntry {
  appId: string;
  name: string;
  status: 'active' | 'draft' | 'corrupted';
  installedAt: string;
  updatedAt?: string;
}

interface AppState {
  apps: KivoAppEntry[];
  getApp(appId: string): KivoAppEntry | undefined;
  isDraftApp(appId: string): boolean;
}

export const useAppStore = create<AppState>()((_set, get) => ({
  apps: [],
  getApp: (appId) => get().apps.find((app) => app.appId === appId),
  isDraftApp: (appId) => get().getApp(appId)?.status === 'draft',
}));
