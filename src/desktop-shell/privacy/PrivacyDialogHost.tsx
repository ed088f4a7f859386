import { lazy, Suspense } from 'react';
import { useUIStore } from '../../store/ui/ui-store.ts';

const PrivacyDialog = lazy(async () => ({
  default: (await import('./PrivacyDialog.tsx')).PrivacyDialog,
}));

export function PrivacyDialogHost() {
  const isOpen = useUIStore((state) => state.privacyDialogOpen);
  const hasAccepted = useUIStore((state) => state.privacyAccepted);
  if (!isOpen) return null;
  return (
    <Suspense>
      <PrivacyDialog mode={hasAccepted ? 'view' : 'first-launch'} />
    </Suspense>
  );
}
