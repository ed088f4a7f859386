// The shell's one list of apps: installed ones, drafts and placeholders, one slice per concern.
import { create } from 'zustand';
import { createDeletionSlice, type DeletionSlice } from './deletion-slice.ts';
import { createDiskSlice, type DiskSlice } from './disk-slice.ts';
import { createDraftSlice, type DraftSlice } from './draft-slice.ts';
import { createHydrationSlice, type HydrationSlice } from './hydration-slice.ts';
import { createListSlice, type ListSlice } from './list-slice.ts';
import { createPendingSlice, type PendingSlice } from './pending-slice.ts';

export type AppStoreState = DeletionSlice &
  DiskSlice &
  DraftSlice &
  HydrationSlice &
  ListSlice &
  PendingSlice;

export const useAppStore = create<AppStoreState>()((...store) => ({
  ...createDeletionSlice(...store),
  ...createDiskSlice(...store),
  ...createDraftSlice(...store),
  ...createHydrationSlice(...store),
  ...createListSlice(...store),
  ...createPendingSlice(...store),
}));
