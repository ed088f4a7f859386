import type { StorageChange } from '../shell-storage.ts';
import { call, on, send, value } from './rows.ts';

/** Identifies this desktop process to development tooling. */
export interface RuntimeInstancePayload {
  dev_instance: boolean;
  instance_id: string | null;
  manifest_path: string | null;
  user_data_dir: string;
}

/** A state file that could not be used. Damaged permissions and secrets stay in place. */
export type DamagedFile =
  | { kind: 'set-aside'; path: string; copyPath: string }
  | {
      kind:
        | 'missing'
        /** The whole folder of keys and logins. */
        | 'secrets-missing'
        | 'permissions-denied'
        | 'secret'
        | 'secret-key'
        | 'web-storage'
        /** Another user owns the file. */
        | 'read-only'
        /** Nothing is damaged yet. `path` is the folder that can't grow. */
        | 'disk-full';
      path: string;
    };

export interface ShellWindowCalls {
  /** Answers whether the level was applied. */
  'kivostrell:zoom-init': (level: number) => boolean;
  'get-system-theme': () => 'dark' | 'light';
  /** Whether the user has pressed a key in any page within this time. */
  'user-writing:within': (ms: number) => boolean;
  /** Whether a dialog that the page opens now answers the user's last click, and may take the keyboard. */
  'question:is-asked': () => boolean;
  /** The answer is whether the user has come to it from another page, to which `question:left` leads back. */
  'question:entered': () => boolean;
  'runtime-instance:get': () => RuntimeInstancePayload;
  /** Those that the user has not dismissed yet. */
  'damaged-files:list': () => DamagedFile[];
  'shell-storage:save': (changes: StorageChange[]) => void;
}

export interface ShellWindowSends {
  /** Applies the page's theme to the window chrome. */
  'kivostrell:set-window-theme': (mode: 'dark' | 'light') => void;
  'kivostrell:quit': () => void;
  'damaged-files:dismiss': (paths: string[]) => void;
  /** Whether the page shows a question that nobody has asked for. */
  'question:waiting': (isWaiting: boolean) => void;
  'question:left': () => void;
}

export interface ShellWindowPushes {
  'kivostrell:zoom-level': number;
  'theme-changed': 'dark' | 'light';
  'damaged-files:changed': DamagedFile[];
  /** The page has the keyboard, to answer the question with it. */
  'question:enter': null;
}

declare module './index.ts' {
  interface Calls extends ShellWindowCalls {}
  interface Sends extends ShellWindowSends {}
  interface Pushes extends ShellWindowPushes {}
}

export const shellWindowApi = {
  platform: value('platform'),
  mainChatIframePreload: value('mainChatIframePreload'),
  getSystemTheme: call('get-system-theme'),
  onThemeChanged: on('theme-changed'),
  isUserWriting: call('user-writing:within'),
  isDialogAsked: call('question:is-asked'),
  setQuestionWaiting: send('question:waiting'),
  enterQuestion: call('question:entered'),
  leaveQuestion: send('question:left'),
  onEnterQuestion: on('question:enter'),
  zoomInit: call('kivostrell:zoom-init'),
  onZoomLevel: on('kivostrell:zoom-level'),
  getRuntimeInstance: call('runtime-instance:get'),
  setWindowTheme: send('kivostrell:set-window-theme'),
  listDamagedFiles: call('damaged-files:list'),
  onDamagedFiles: on('damaged-files:changed'),
  dismissDamagedFiles: send('damaged-files:dismiss'),
  saveStorage: call('shell-storage:save'),
  quit: send('kivostrell:quit'),
};
