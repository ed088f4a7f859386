import { useState } from 'react';
import type { ShareRegistrationOptions } from '../../../contracts/ipc/share.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { refreshShares, useRegistration, useShares } from './share-store.ts';

/** The share of one app. An operation that fails sets `error` and resolves with undefined. */
export function useShareLink(appId: string) {
  const status = useShares((state) => state.status);
  const loadError = useShares((state) => state.loadError);
  const registration = useRegistration(appId);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();

  async function track<Reply>(request: Promise<Reply> | undefined): Promise<Reply | undefined> {
    setBusy(true);
    setError(undefined);
    const reply = await request?.catch((failure) => void setError(messageOf(failure)));
    await refreshShares();
    setBusy(false);
    return reply;
  }

  const share = desktopAPI()?.share;
  return {
    status,
    isOnline: status?.state === 'online',
    registration,
    busy,
    error: error ?? loadError,
    enableShare: (choice?: ShareRegistrationOptions) =>
      track(share?.registerApp?.(appId, null, choice)),
    disableShare: () => track(share?.revokeApp?.(appId)),
    renewShare: (extendMs?: number) => track(share?.renewApp?.(appId, extendMs)),
    rotateShareToken: () => track(share?.rotateShareToken?.(appId)),
  };
}
