import type { Chip } from '@kivostrell/ui';
import { Flag } from 'lucide-react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useT } from '../../../store/translate.ts';
import { PreviewImage } from '../attachments/PreviewImage.tsx';
import { formatSize, getFileTypeInfo } from '../file-types.tsx';
import type { StagedFile } from './use-staged-files.ts';

/** The quality report, selected elements and staged files that will be sent with the next message. */
export function useChips(files: StagedFile[], removeFiles: (files: StagedFile[]) => void): Chip[] {
  const elements = useChatStore((state) => state.selectedElements);
  const report = useChatStore((state) => state.pendingUserReport);
  const t = useT();
  const { removeSelectedElement, setPendingFeedback } = useChatStore.getState();
  const reportChip = report && {
    id: 'report',
    name: t(`cards.${report.issueType}`),
    icon: <Flag className="text-warn-text" />,
    onRemove: () => setPendingFeedback(null),
  };
  return [
    ...(reportChip ? [reportChip] : []),
    ...elements.map(({ id, selector, tag, text }) => ({
      id,
      name: text || selector,
      icon: <code className="text-accent-text">&lt;{tag}&gt;</code>,
      onRemove: () => removeSelectedElement(id),
    })),
    ...files.map((staged) => ({
      id: staged.id,
      name: staged.file.name,
      detail: formatSize(staged.file.size),
      icon: <FilePreview staged={staged} />,
      onRemove: () => removeFiles([staged]),
    })),
  ];
}

function FilePreview({ staged: { file, previewUrl } }: { staged: StagedFile }) {
  const { icon, color } = getFileTypeInfo(file.name);
  return (
    <PreviewImage source={previewUrl} name="" className="size-8 rounded-md object-cover">
      <span style={{ color }}>{icon}</span>
    </PreviewImage>
  );
}
