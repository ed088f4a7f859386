// What goes along with the next message.
import { Button, Chips } from '@kivostrell/ui';
import { Folder, MousePointerClick } from 'lucide-react';
import { dismissSelection, selectedElementLabel } from '../prompt/selection.ts';
import { usePageState } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { focusComposer, unstage } from './input.ts';

export function SelectionBar() {
  const selection = usePageState((state) => state.selection);
  const [first] = selection;
  if (!first) return null;
  const [label, count] = [selectedElementLabel(first), selection.length];
  return (
    <div
      id="selectedElementsBar"
      className="flex items-center gap-2 border-b border-line py-1 pr-2 pl-3.5 text-xs text-muted"
    >
      <MousePointerClick className="text-accent-text" />
      <span id="selectedElementsText" className="min-w-0 flex-1 truncate">
        {count === 1 ? t('chat.selectedOne', { label }) : t('chat.selectedMany', { label, count })}
      </span>
      <Button
        id="selectedElementsClear"
        tone="quiet"
        size="sm"
        onClick={() => {
          dismissSelection();
          focusComposer();
        }}
      >
        {t('cards.cancel')}
      </Button>
    </div>
  );
}

export function StagedBar() {
  const files = usePageState((state) => state.files);
  const folders = usePageState((state) => state.folders);
  const chips = [
    ...files.map((file) => ({
      id: `${file.name}/${file.size}`,
      name: file.name,
      onRemove: () => unstage(file),
    })),
    ...folders.map((folder) => ({
      id: folder.path,
      name: folder.name,
      icon: <Folder />,
      onRemove: () => unstage(folder),
    })),
  ];
  return <Chips id="stagedFilesBar" chips={chips} removeLabel={(chip) => t('chat.remove', chip)} />;
}
