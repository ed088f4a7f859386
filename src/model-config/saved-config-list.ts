// Which saved routes are the same one, and how duplicates fold into one entry.

/** A route that has worked. Its key lies in a secret of its own, never here. */
export interface SavedModelConfig {
  id: string;
  label: string;
  provider: string;
  model: string;
  baseUrl?: string;
  /** Missing on entries from before protocols were recorded. */
  protocol?: string;
  endpointPath?: string;
  connectionMode: string;
  configMode: string;
  providerLabel: string;
  hasKey: boolean;
  keyFingerprint?: string;
  createdAt: number;
  lastUsedAt: number;
}
