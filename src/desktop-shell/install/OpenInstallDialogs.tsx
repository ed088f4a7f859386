import { Button, Dialog } from '@kivostrell/ui';
import { useRef } from 'react';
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
  const cancelPreview = useRef<HTMLButtonElement>(null);
  const Preview = preview?.isAsked ? Dialog : UnaskedDialog;
  const Notice = notice?.isAsked ? Dialog : UnaskedDialog;
  return (
    <>
      {preview && (
        <Preview
          open
          title={preview.title}
          // The first control stands below the text, which would scroll away.
          initialFocus={cancelPreview}
          onClose={() => preview.onComplete(false)}
        >
          <InstallPreviewCard
            {...preview}
            cancelButton={cancelPreview}
            onAnswer={preview.onComplete}
          />
        </Preview>
      )}
      <CapabilityConsentDialogHost />
      {mcp && <McpInstallApprovalDialog {...mcp} />}
      {exposure && <PublicExposeAuditDialog {...exposure} />}
      {notice && (
        <Notice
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
