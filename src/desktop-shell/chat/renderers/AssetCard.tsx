import { Button } from '@kivostrell/ui';
import { Archive, File, FileText, Image, Music, Video } from 'lucide-react';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { useT } from '../../../store/translate.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { formatSize } from '../file-types.tsx';

interface AssetData {
  assetId: string;
  kind: string;
  label: string;
  ref?: string;
  thumbnailUri?: string;
  sizeBytes?: number;
}

const KIND_ICONS = new Map(
  Object.entries({ image: Image, audio: Music, video: Video, pdf: FileText, archive: Archive }),
);

/** A file that the agent has produced. */
export default function AssetCard({ data }: CardProps) {
  const t = useT();
  const asset = parsePayload<AssetData>(data);
  if (!asset) return <p className="text-danger-text">{t('cards.unreadableAsset')}</p>;
  const { assetId, kind, label, ref, thumbnailUri, sizeBytes = 0 } = asset;
  const Icon = KIND_ICONS.get(kind) ?? File;
  return (
    <div className="notice-card w-100 max-w-full items-stretch" data-tone="neutral">
      {kind === 'image' && thumbnailUri && (
        <img src={thumbnailUri} alt={label} className="max-h-50 rounded-lg object-contain" />
      )}
      <div className="flex items-center gap-2">
        <Icon className="text-muted" />
        <span className="flex-1 truncate">{label}</span>
        <span className="shrink-0 font-mono text-xs text-muted">{formatSize(sizeBytes)}</span>
        <Button
          size="sm"
          disabled={!ref}
          onClick={() => ref && void desktopAPI()?.openExternal?.(ref)}
        >
          {t('cards.open')}
        </Button>
        <Button
          size="sm"
          onClick={() => sendActionResponse({ actionId: 'save-asset', params: { assetId } })}
        >
          {t('cards.save')}
        </Button>
      </div>
    </div>
  );
}
