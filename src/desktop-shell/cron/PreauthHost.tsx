import { lazy, Suspense, useEffect, useState } from 'react';
import type { PreauthRequest } from '../../../contracts/ipc/runtime.ts';
import { desktopAPI } from '../../desktop-api.ts';

const PreauthDialog = lazy(() => import('./PreauthDialog.tsx'));

/** Shows the apps' requests to approve a tool for scheduled runs, one at a time. */
export function PreauthHost() {
  const [requests, setRequests] = useState<PreauthRequest[]>([]);
  const request = requests[0];
  useEffect(() => {
    void desktopAPI()?.cronPreauthPending?.().then(setRequests, console.warn);
    return desktopAPI()?.onCronPreauthRequests?.(setRequests);
  }, []);
  if (!request) return null;
  const { requestId } = request;
  return (
    <Suspense>
      <PreauthDialog
        key={requestId}
        request={request}
        onComplete={(fingerprint) => desktopAPI()?.cronPreauthReply?.(requestId, fingerprint)}
      />
    </Suspense>
  );
}
