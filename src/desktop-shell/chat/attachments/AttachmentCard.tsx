// A message's attachments: previews for images, cards for other files. A click opens them.
import { Button } from '@kivostrell/ui';
import { ExternalLink } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import type { AttachmentMeta, ChatMessage } from '../../../store/chat/message.ts';
import { useT } from '../../../store/translate.ts';
import { formatSize, getFileTypeInfo } from '../file-types.tsx';
import { type AttachedFile, canOpen, openFile } from './open-file.ts';
import { PreviewImage } from './PreviewImage.tsx';
import { type Preview, usePreview } from './use-preview.ts';

type Attachment = NonNullable<ChatMessage['attachment']>;
type Sender = Pick<ChatMessage, 'id' | 'role' | 'timestamp'>;

const imageLabels = ['PNG', 'JPG', 'JPEG', 'GIF', 'WEBP', 'BMP', 'SVG'];
const tint = (color: string, percent: number) =>
  `color-mix(in srgb, ${color} ${percent}%, transparent)`;

export function AttachmentCard({ message }: { message: ChatMessage }) {
  const { attachments, attachment, role } = message;
  if (!attachments?.length) {
    return attachment ? <SingleCard sender={message} attachment={attachment} /> : null;
  }
  return (
    <div className={`flex flex-wrap gap-2 ${role === 'user' ? 'justify-end' : ''}`}>
      {attachments.map((entry, position) => {
        const key = `${position} ${entry.path ?? entry.originalName}`;
        return entry.kind === 'image' ? (
          <Thumbnail key={key} sender={message} entry={entry} />
        ) : (
          <SingleCard key={key} sender={message} attachment={attachmentFrom(entry)} />
        );
      })}
    </div>
  );
}

const attachmentFrom = (entry: AttachmentMeta): Attachment => ({
  name: entry.originalName ?? 'file',
  size: entry.size_bytes ?? 0,
  type: entry.mediaType ?? 'application/octet-stream',
  ...(entry.path && { path: entry.path }),
});

function SingleCard({ sender, attachment }: { sender: Sender; attachment: Attachment }) {
  const { label } = getFileTypeInfo(attachment.name);
  const isImage = attachment.type.startsWith('image/') || imageLabels.includes(label);
  const Card = isImage ? ImageCard : FileCard;
  return <Card sender={sender} attachment={attachment} />;
}

function Thumbnail({ sender, entry }: { sender: Sender; entry: AttachmentMeta }) {
  const { originalName: name = 'image', path, preview_data_url: dataUrl } = entry;
  const { type, size } = attachmentFrom(entry);
  const preview = usePreview({ messageId: sender.id, name, type, size, path, dataUrl });
  return (
    <div
      title={name}
      className="overflow-hidden rounded-xl border border-line bg-(--kivo-interactive-bg)"
    >
      <ImagePreview preview={preview} name={name} className="max-h-[200px] max-w-[200px]" />
    </div>
  );
}

function ImageCard({ sender, attachment }: { sender: Sender; attachment: Attachment }) {
  const { name, size } = attachment;
  const preview = usePreview({ ...attachment, path: attachment.path, messageId: sender.id });
  const path = attachment.path ?? preview.path;
  return (
    <Openable
      file={{ messageId: sender.id, name, path }}
      title={`${name} · ${formatSize(size)}`}
      role={sender.role}
      className="max-w-[min(260px,calc(100vw-96px))] data-openable:hover:ring-2 data-openable:hover:ring-(--type-tint)"
      color={getFileTypeInfo(name).color}
    >
      <ImagePreview preview={preview} name={name} className="max-h-[220px] max-w-full" />
    </Openable>
  );
}

function ImagePreview(props: { preview: Preview; name: string; className: string }) {
  const { preview, name, className } = props;
  const t = useT();
  const { icon, color } = getFileTypeInfo(/\.\w+$/.test(name) ? name : 'image.png');
  return (
    <PreviewImage source={preview.source} name={name} className={`object-contain ${className}`}>
      <span
        className="flex size-[132px] flex-col items-center justify-center gap-2 text-xs"
        style={{ background: tint(color, 12) }}
      >
        <span style={{ color }}>{icon}</span>
        {t(preview.state === 'loading' ? 'messages.previewLoading' : 'messages.noPreview')}
      </span>
    </PreviewImage>
  );
}

function FileCard({ sender, attachment }: { sender: Sender; attachment: Attachment }) {
  const { name, size, path } = attachment;
  const { icon, color, label } = getFileTypeInfo(name);
  const file = { messageId: sender.id, name, path };
  return (
    <Openable
      file={file}
      title={name}
      role={sender.role}
      className="flex max-w-[360px] items-center gap-3 px-3 py-2.5 data-openable:hover:bg-hover"
      color={color}
    >
      <span
        className="flex size-[42px] shrink-0 items-center justify-center rounded-[10px] border-[1.5px]"
        style={{ color, background: tint(color, 12), borderColor: tint(color, 35) }}
      >
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate text-[13px] font-semibold">{name}</span>
        <span className="mt-0.5 flex items-center gap-1.5 text-xs text-muted">
          <span
            className="rounded px-1 text-[10px] leading-4 font-semibold text-primary"
            style={{ background: tint(color, 22) }}
          >
            {label}
          </span>
          {formatSize(size)}
          <span>{sender.timestamp}</span>
        </span>
      </span>
      {canOpen(file) && <ExternalLink className="opacity-50 group-hover:opacity-90" />}
    </Openable>
  );
}

/** The frame of a card: a button when its file can be opened. */
function Openable(props: {
  file: AttachedFile;
  title: string;
  role: ChatMessage['role'];
  color: string;
  className: string;
  children: ReactNode;
}) {
  const { file, title, role, color, className, children } = props;
  const t = useT();
  const corner = role === 'user' ? 'rounded-br-[4px]' : 'rounded-bl-[4px]';
  const frameProps = {
    title,
    style: { '--type-tint': tint(color, 45) } as CSSProperties,
    className: `group block overflow-hidden rounded-2xl ${corner} border border-line bg-card text-left text-primary ${className}`,
  };
  if (!canOpen(file)) return <span {...frameProps}>{children}</span>;
  return (
    <Button
      tone="plain"
      {...frameProps}
      data-openable=""
      onClick={() => void openFile(file).catch(() => {})}
    >
      <span className="sr-only">{t('messages.openShort')}</span>
      {children}
    </Button>
  );
}
