// The quality report, selected elements and staged files that will be sent with the next message.
import { IconButton } from '@kivostrell/ui';
import { Flag, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useT } from '../../../store/translate.ts';
import { PreviewImage } from '../attachments/PreviewImage.tsx';
import { formatSize, getFileTypeInfo } from '../file-types.tsx';
import { focusComposer } from './focus.ts';
import type { StagedFile } from './use-staged-files.ts';

export function Chips(props: { files: StagedFile[]; onRemoveFile(file: StagedFile): void }) {
  const { files, onRemoveFile } = props;
  const elements = useChatStore((state) => state.selectedElements);
  const report = useChatStore((state) => state.pendingUserReport);
  const t = useT();
  const { removeSelectedElement, setPendingFeedback } = useChatStore.getState();
  if (elements.length + files.length === 0 && !report) return null;
  return (
    <ul className="flex max-h-[min(9rem,20vh)] flex-wrap gap-2 overflow-y-auto px-3 pt-3">
      {report && (
        <Chip name={t(`cards.${report.issueType}`)} onRemove={() => setPendingFeedback(null)}>
          <Flag className="text-warn-text" />
        </Chip>
      )}
      {elements.map(({ id, selector, tag, text }) => (
        <Chip key={id} name={text || selector} onRemove={() => removeSelectedElement(id)}>
          <code className="text-accent-text">&lt;{tag}&gt;</code>
        </Chip>
      ))}
      {files.map((staged) => {
        const { file, previewUrl } = staged;
        const { icon, color } = getFileTypeInfo(file.name);
        return (
          <Chip
            key={staged.id}
            name={file.name}
            detail={formatSize(file.size)}
            onRemove={() => onRemoveFile(staged)}
          >
            <PreviewImage source={previewUrl} name="" className="size-8 rounded-md object-cover">
              <span style={{ color }}>{icon}</span>
            </PreviewImage>
          </Chip>
        );
      })}
    </ul>
  );
}

export function Chip(props: {
  name: string;
  detail?: string;
  onRemove(): void;
  children: ReactNode;
}) {
  const { name, detail, onRemove, children } = props;
  const t = useT();
  return (
    <li
      title={name}
      className="flex max-w-52 items-center gap-2 rounded-lg border border-line bg-panel py-1 pr-1 pl-2 text-[13px]"
    >
      {children}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {detail && <span className="shrink-0 text-xs text-muted">{detail}</span>}
      <IconButton
        icon={X}
        size="sm"
        label={t('composer.removeItem', { name })}
        onClick={() => {
          onRemove();
          focusComposer();
        }}
      />
    </li>
  );
}
