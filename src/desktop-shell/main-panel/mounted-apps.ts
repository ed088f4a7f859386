import { create } from 'zustand';

/** The apps that were opened in the main panel and not closed since. */
export const useMountedApps = create<{ mountedAppIds: readonly string[] }>(() => ({
  mountedAppIds: [],
}));
