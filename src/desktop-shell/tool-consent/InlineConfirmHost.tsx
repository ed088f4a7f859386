import { lazy, Suspense, useEffect } from 'react';
import { followConsentRequests, useConsentQueue } from './consent-queue.ts';
import { followExposureRequests } from './exposure-requests.ts';

const McpPermissionPrompt = lazy(() => import('./McpPermissionPrompt.tsx'));

/** Mounted at the root: a run waits for its answer whichever layout is shown. */
export function InlineConfirmHost() {
  const requests = useConsentQueue((state) => state.requests);
  useEffect(followConsentRequests, []);
  useEffect(followExposureRequests, []);
  const first = requests[0];
  return (
    <Suspense>
      {first && (
        <McpPermissionPrompt
          key={first.requestId}
          request={first}
          morePending={requests.length - 1}
        />
      )}
    </Suspense>
  );
}
