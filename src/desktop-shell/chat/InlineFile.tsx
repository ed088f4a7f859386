// An image or file embedded in an assistant message. A click saves it.
import { Download } from 'lucide-react';
import { type CSSProperties, useEffect, useState } from 'react';
import type { ChatFileAttachment } from '../../store/chat/message.ts';
import { useT } from '../../store/translate.ts';
import { decodeBase64 } from '../data-url.ts';
import { formatSize, getFileTypeInfo } from './file-types.tsx';

export function InlineFile({ file }: { file: ChatFileAttachment }) {
  const t = useT();
  const url = useFileUrl(file);
  const isImage = file.fileType === 'image' || file.mimeType.startsWith('image/');
  const name = file.fileName || (isImage ? 'image.png' : 'file');
  if (isImage) {
    return (
      <a
        className="inline-image"
        href={url}
        download={name}
        title={file.fileName || t('messages.clickToSave')}
      >
        <img src={url} alt={file.fileName || 'image'} />
      </a>
    );
  }
  const { icon, color, label } = getFileTypeInfo(name);
  return (
    <a
      className="inline-file"
      href={url}
      download={name}
      style={{ '--file-color': color } as CSSProperties}
    >
      <span className="inline-file-icon">{icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        <span className="text-xs text-muted">
          {label} · {formatSize(Math.round(file.data.length * 0.75))}
        </span>
      </span>
      <Download className="text-muted" />
    </a>
  );
}

/** A blob URL that lives while the file is mounted; a data URL could be megabytes long. */
function useFileUrl({ data, mimeType }: ChatFileAttachment): string | undefined {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    const bytes = decodeBase64(data);
    if (!bytes) {
      setUrl(`data:${mimeType};base64,${data}`);
      return;
    }
    const blobUrl = URL.createObjectURL(new Blob([bytes], { type: mimeType }));
    setUrl(blobUrl);
    return () => URL.revokeObjectURL(blobUrl);
  }, [data, mimeType]);
  return url;
}
