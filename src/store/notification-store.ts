// Notices from apps, newest first. They are kept in memory only.
import { create } from 'zustand';
import { displayTime } from './chat/message.ts';

type NotifSeverity = 'info' | 'success' | 'warning' | 'error';

interface Notification {
  id: string;
  /** The app that sent it. */
  kivoId: string;
  kivoName: string;
  kivoColor: string;
  title: string;
  body?: string;
  severity: NotifSeverity;
  /** Formatted for display. */
  timestamp: string;
  read: boolean;
}

interface NotificationStore {
  notifications: Notification[];
  panelOpen: boolean;
  addNotification(notice: Omit<Notification, 'id' | 'timestamp' | 'read'>): void;
  markRead(id: string): void;
  markAllRead(): void;
  clearAll(): void;
  togglePanel(): void;
  setPanel(isOpen: boolean): void;
}

let addedCount = 0;

export const useNotificationStore = create<NotificationStore>()((set, get) => ({
  notifications: [],
  panelOpen: false,
  addNotification(notice) {
    const id = `notif-${Date.now().toString(36)}-${++addedCount}`;
    const added = { ...notice, id, timestamp: displayTime(), read: false };
    set({ notifications: [added, ...get().notifications] });
  },
  markRead: (id) =>
    set({
      notifications: get().notifications.map((one) => (one.id === id ? asRead(one) : one)),
    }),
  markAllRead: () => set({ notifications: get().notifications.map(asRead) }),
  clearAll: () => set({ notifications: [] }),
  togglePanel: () => set({ panelOpen: !get().panelOpen }),
  setPanel: (panelOpen) => set({ panelOpen }),
}));

const asRead = (notification: Notification) => ({ ...notification, read: true });
