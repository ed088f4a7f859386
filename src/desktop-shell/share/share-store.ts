// The shell's copy of what the share host knows.
import { create } from 'zustand';
import type { ShareHostStatus, ShareRegistration } from '../../../contracts/ipc/share.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { t } from '../../store/translate.ts';

interface Shares {
  /** Undefined until the host has answered. */
  status?: ShareHostStatus;
  registrations: ShareRegistration[];
  loadError?: string;
  /** By app: the expiry that the host last reminded of. */
  reminders: Record<string, number>;
}

export const useShares = create<Shares>(() => ({ registrations: [], reminders: {} }));

let latestRead = 0;
let isWatching = false;

/** The first call also subscribes to the host's changes. A failure keeps what was read before. */
export async function refreshShares(): Promise<void> {
  const share = desktopAPI()?.share;
  if (!share?.getState || !share.listRegistrations) return;
  if (!isWatching) watchHost();
  const read = ++latestRead;
  const update = await Promise.all([share.getState(), share.listRegistrations()]).then(
    ([status, registrations]) => ({ status, registrations, loadError: undefined }),
    (error) => ({ loadError: messageOf(error) || t('share.loadFailed') }),
  );
  if (read === latestRead) useShares.setState(update);
}

function watchHost(): void {
  isWatching = true;
  desktopAPI()?.share?.onChanged?.(() => void refreshShares());
  desktopAPI()?.share?.onExpiryReminder?.(({ appId, expiresAt }) =>
    useShares.setState(({ reminders }) => ({ reminders: { ...reminders, [appId]: expiresAt } })),
  );
}

export const useRegistration = (appId: string) =>
  useShares(({ registrations }) => registrations.find((one) => one.appId === appId));
