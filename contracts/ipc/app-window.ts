// The App Window: a second window that holds full-screened apps as tabs.
import { send } from './rows.ts';

export type AppWindowThemeMode = 'dark' | 'light';

export interface TabState {
  appId: string;
  title: string;
  /** A hex color. */
  iconColor: string;
}

export interface AppWindowState {
  tabs: TabState[];
  activeTab: string | null;
}

/** The tab bar page's only way to the main process. */
export interface AppWindowAPI {
  onState(handler: (state: AppWindowState) => void): () => void;
  onTheme(handler: (mode: AppWindowThemeMode) => void): () => void;
  selectTab(appId: string): void;
  closeTab(appId: string): void;
}

export interface AppWindowSends {
  /** From the shell; the others come from the tab bar. */
  'app-window:set-theme': (mode: AppWindowThemeMode) => void;
  'app-window:select-tab': (appId: string) => void;
  'app-window:close-tab': (appId: string) => void;
  /** Where the last tab ends, in the page's layout pixels. The rest of the strip drags the window. */
  'app-window:tabs-end': (x: number) => void;
}

declare module './index.ts' {
  interface Sends extends AppWindowSends {}
}

export const appWindowApi = { appWindowSetTheme: send('app-window:set-theme') };
