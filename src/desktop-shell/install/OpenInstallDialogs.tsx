import { Button } from '@kivostrell/ui';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import { CapabilityConsentDialog } from './CapabilityConsentDialog.tsx';
import { InstallPreviewCard } from './InstallPreviewCard.tsx';
import { useInstallDialogs } from './install-dialogs.ts';
import { McpInstallApprovalDialog } from './McpInstallApprovalDialog.tsx';
import { PublicExposeAuditDialog } from './PublicExposeAuditDialog.tsx';

export default function OpenInstallDialogs() {
  const t = useT();
  const { preview, mcp, exposure, notice } = useInstallDialogs();
  return (
    <>
      {preview && (
        <UnaskedDialog open title={preview.title} onClose={() => preview.onComplete(false)}>
          <InstallPreviewCard {...preview} onAnswer={preview.onComplete} />
        </UnaskedDialog>
      )}
      <CapabilityConsentDialogHost />
      {mcp && <McpInstallApprovalDialog {...mcp} />}
      {exposure && <PublicExposeAuditDialog {...exposure} />}
      {notice && (
        <UnaskedDialog
          open
          role="alertdialog"
          size="sm"
          title={notice.title}
          description={
            <span className="wrap-anywhere whitespace-pre-line select-text">{notice.text}</span>
          }
          onClose={() => notice.onComplete(true)}
          actions={<Button onClick={() => notice.onComplete(true)}>{t('install.close')}</Button>}
        />
      )}
    </>
  );
}

function CapabilityConsentDialogHost() {
  const request = useUIStore((state) => state.pendingCapabilityConsent);
  if (!request) return null;
  return (
    <CapabilityConsentDialog
      // Ticks must not carry over to a request that replaces this one.
      key={`${request.appId}@${request.appVersion}`}
      request={request}
      onAnswer={(result) => {
        useUIStore.setState({ pendingCapabilityConsent: null });
        request.resolve(result);
      }}
    />
  );
}
