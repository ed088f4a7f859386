// What goes along with the next message.
import { Button, IconButton } from '@kivostrell/ui';
import { MousePointerClick, X } from 'lucide-react';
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
  if (files.length + folders.length === 0) return null;
  return (
    <ul id="stagedFilesBar" className="flex max-h-24 flex-wrap gap-1.5 overflow-y-auto px-3 pt-3">
      {files.map((file) => (
        <Chip key={`${file.name}/${file.size}`} attachment={file} />
      ))}
      {folders.map((folder) => (
        <Chip key={folder.path} attachment={folder} prefix="📁 " />
      ))}
    </ul>
  );
}

function Chip({ attachment, prefix }: { attachment: { name: string }; prefix?: string }) {
  const { name } = attachment;
  return (
    <li
      title={name}
      className="flex max-w-52 items-center rounded-lg border border-line bg-panel pl-2 text-xs"
    >
      <span className="truncate">
        {prefix}
        {name}
      </span>
      <IconButton
        icon={X}
        size="sm"
        label={t('chat.remove', { name })}
        onClick={() => {
          unstage(attachment);
          focusComposer();
        }}
      />
    </li>
  );
}
