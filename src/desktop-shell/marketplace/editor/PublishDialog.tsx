import { Button, Dialog } from '@kivostrell/ui';
import { useRef, useState } from 'react';
import { appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useT } from '../../../store/translate.ts';
import { readAsBase64 } from '../../data-url.ts';
import { MarketTile } from '../native/MarketTile.tsx';
import { findImageProblem, IMAGE_TYPES, type PublishPreview } from './publish-main-copy.ts';

interface PublishDialogProps {
  appId: string;
  preview: PublishPreview;
  open: boolean;
  /** Answers the text of an error, if there was one. */
  onPublish(image: string | null): Promise<string | undefined>;
  onCancel(): void;
  /** An upload can take minutes, or hang: it goes on without the dialog. */
  onHide(): void;
}

export function PublishDialog(props: PublishDialogProps) {
  const { appId, preview, onPublish, onCancel, onHide } = props;
  const t = useT();
  const app = useAppStore((state) => state.getApp(appId));
  const picker = useRef<HTMLInputElement>(null);
  const [image, setImage] = useState(preview.image);
  const [error, setError] = useState<string>();
  const [isPublishing, setIsPublishing] = useState(false);

  async function choose(file: File | undefined) {
    if (!file) return;
    const problem = findImageProblem(file);
    if (problem) return setError(t(problem));
    try {
      setImage(`data:${file.type};base64,${await readAsBase64(file)}`);
      setError(undefined);
    } catch {
      setError(t('marketEditor.imageUnreadable'));
    }
  }

  async function publish() {
    setIsPublishing(true);
    setError(undefined);
    setError(await onPublish(image));
    setIsPublishing(false);
  }

  return (
    <Dialog
      open={props.open}
      title={t('marketEditor.dialogTitle')}
      description={t('marketEditor.dialogMessage')}
      onClose={isPublishing ? onHide : onCancel}
      actions={
        <>
          <Button onClick={isPublishing ? onHide : onCancel}>
            {t(isPublishing ? 'marketEditor.hide' : 'branch.cancel')}
          </Button>
          <Button tone="primary" isBusy={isPublishing} onClick={publish}>
            {t(isPublishing ? 'marketPublish.publishing' : 'marketPublish.publish')}
          </Button>
        </>
      }
    >
      <div className="flex h-60 flex-col items-center justify-center gap-3 overflow-hidden rounded-xl border border-line text-muted">
        {image ? (
          <img
            src={image}
            alt={t('marketEditor.previewImage')}
            className="size-full object-contain"
          />
        ) : (
          <>
            <MarketTile
              iconSvg={app?.package.manifest.icon_svg}
              iconColor={app?.package.manifest.color}
              fallbackLetter={app && appNameOf(app, 'en')}
            />
            {t('marketEditor.noImage')}
          </>
        )}
      </div>
      <div className="mt-3 flex gap-2">
        <Button size="sm" disabled={isPublishing} onClick={() => picker.current?.click()}>
          {t('marketEditor.chooseImage')}
        </Button>
        {preview.image && image !== preview.image && (
          <Button
            size="sm"
            tone="quiet"
            disabled={isPublishing}
            onClick={() => setImage(preview.image)}
          >
            {t('marketEditor.restoreImage')}
          </Button>
        )}
        <input
          ref={picker}
          hidden
          type="file"
          accept={IMAGE_TYPES.join()}
          onChange={({ target }) => {
            void choose(target.files?.[0]);
            // Otherwise choosing the same file again fires no event.
            target.value = '';
          }}
        />
      </div>
      {error && (
        <p role="alert" className="mt-3 text-[13px] wrap-anywhere text-danger-text">
          {error}
        </p>
      )}
    </Dialog>
  );
}
