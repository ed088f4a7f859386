/** Who this desktop process is, for development tooling. */
export interface RuntimeInstancePayload {
  dev_instance: boolean;
  instance_id: string | null;
  manifest_path: string | null;
  user_data_dir: string;
}

export interface ShellWindowCalls {
  /** Answers whether the level was applied. */
  'kivostrell:zoom-init': (level: number) => boolean;
  'get-system-theme': () => 'dark' | 'light';
  'runtime-instance:get': () => RuntimeInstancePayload;
}

export interface ShellWindowSends {
  /** What lies around the page follows its theme. */
  'kivostrell:set-window-theme': (mode: 'dark' | 'light') => void;
  'kivostrell:quit': () => void;
}

export interface ShellWindowPushes {
  'kivostrell:zoom-level': number;
  'theme-changed': 'dark' | 'light';
}
