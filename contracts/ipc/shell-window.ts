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
  'kivostrell:quit': () => void;
}

export interface ShellWindowPushes {
  'kivostrell:zoom-level': number;
  'theme-changed': 'dark' | 'light';
}
