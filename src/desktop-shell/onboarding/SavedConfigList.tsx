// The saved model configs. The parent decides what selecting one does: fill a form or switch to it.
import { Button, cx, IconButton } from '@kivostrell/ui';
import { Check, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { findLiveConfigId } from '../../model-config/live-saved-config.ts';
import { loadSavedConfigs, type SavedModelConfig } from '../../model-config/saved-configs.ts';
import { useT } from '../../store/translate.ts';
import { metaParts, type SavedConfigMeta, savedConfigMeta } from './saved-config-display.ts';

interface SavedConfigListProps {
  onSelectConfig(entry: SavedModelConfig): void;
  /** Without it nothing can be deleted. The entry in use stays until the list is reloaded. */
  onDeleteConfig?(id: string, isInUse: boolean): void;
  /** Two lines per entry, for popovers. */
  compact?: boolean;
  /** Changing it reloads the list. */
  reloadKey?: number;
  /** The entry that is being applied; none can be chosen meanwhile. */
  busyId?: string | null;
}

export function SavedConfigList(props: SavedConfigListProps) {
  const { onSelectConfig, onDeleteConfig, compact = false, reloadKey = 0, busyId = null } = props;
  const t = useT();
  const { entries, liveId, dropEntry } = useSavedConfigs(reloadKey);
  if (!entries || (compact && entries.length === 0)) return null;
  if (entries.length === 0) return <p className="text-muted">{t('setup.noSavedConfigs')}</p>;

  const Entry = compact ? CompactEntry : Card;
  const look = compact
    ? 'rounded-lg px-2.5 py-1.5'
    : 'rounded-xl border border-line bg-card px-4 py-3';
  const list = entries.map((entry) => {
    const meta = savedConfigMeta(entry, t);
    const isInUse = entry.id === liveId;
    const isBusy = entry.id === busyId;
    return (
      <li key={entry.id} className="relative">
        <Button
          tone="plain"
          title={`${entry.label}\n${metaParts(meta).join(' · ')}`}
          aria-current={isInUse}
          disabled={busyId !== null}
          onClick={() => onSelectConfig(entry)}
          className={cx(
            'w-full text-left -outline-offset-2 enabled:hover:bg-hover',
            look,
            isBusy || !compact ? 'disabled:cursor-wait' : 'disabled:cursor-not-allowed',
            !isBusy && 'disabled:opacity-55',
          )}
        >
          <Entry
            entry={entry}
            meta={meta}
            isInUse={isInUse}
            isBusy={isBusy}
            hasDeleteButton={onDeleteConfig !== undefined}
          />
        </Button>
        {!compact && onDeleteConfig && (
          <IconButton
            icon={Trash2}
            label={t('setup.deleteConfig')}
            aria-label={`${t('setup.deleteConfig')} ${entry.label}`}
            disabled={busyId !== null}
            className="absolute top-2.5 right-2.5 enabled:hover:text-danger-text"
            onClick={() => {
              if (!isInUse) dropEntry(entry.id);
              onDeleteConfig(entry.id, isInUse);
            }}
          />
        )}
      </li>
    );
  });
  if (!compact) return <ul className="flex flex-col gap-2">{list}</ul>;
  return (
    <div>
      <p className="px-2.5 py-1.5 text-xs font-semibold tracking-wide text-muted uppercase">
        {t('setup.savedConfigs')}
      </p>
      <ul className="max-h-35 overflow-y-auto">{list}</ul>
    </div>
  );
}

/** `entries` is undefined until the first load; the old list stays during a reload. */
function useSavedConfigs(reloadKey: number) {
  const [entries, setEntries] = useState<readonly SavedModelConfig[]>();
  const [liveId, setLiveId] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key reads the list again
  useEffect(() => {
    let isCurrent = true;
    void Promise.all([loadSavedConfigs(), findLiveConfigId()]).then(([loaded, id]) => {
      if (!isCurrent) return;
      setEntries(loaded);
      setLiveId(id);
    });
    return () => {
      isCurrent = false;
    };
  }, [reloadKey]);
  const dropEntry = (id: string) => setEntries(entries?.filter((entry) => entry.id !== id));
  return { entries, liveId, dropEntry };
}

interface EntryProps {
  entry: SavedModelConfig;
  meta: SavedConfigMeta;
  isInUse: boolean;
  isBusy: boolean;
  hasDeleteButton: boolean;
}

function CompactEntry({ entry, meta, isInUse, isBusy }: EntryProps) {
  return (
    <>
      <span className="flex items-center gap-2 font-semibold">
        <span className="min-w-0 flex-1 truncate">
          {isBusy && <span className="text-xs">... </span>}
          {entry.label}
        </span>
        {isInUse && <Check className="text-accent-text" />}
      </span>
      <span className="block truncate text-xs text-muted">
        {metaParts({ ...meta, lastUsed: '' }).join(' · ')}
      </span>
    </>
  );
}

function Card({ entry, meta, isInUse, isBusy, hasDeleteButton }: EntryProps) {
  const t = useT();
  return (
    <>
      <span className={`flex items-center gap-2 ${hasDeleteButton ? 'pr-8' : ''}`}>
        <span className="truncate font-semibold">
          {isBusy && '... '}
          {entry.label}
        </span>
        {isInUse && (
          <Chip className="shrink-0 bg-done-text/12 text-xs text-done-text">
            {t('setup.configInUse')}
          </Chip>
        )}
      </span>
      <span className="mt-2 flex flex-wrap items-center gap-1.5 text-xs text-muted">
        <Chip className="font-mono">{meta.model}</Chip>
        <Chip className={entry.protocol ? 'bg-done-text/12 text-done-text' : ''}>
          {meta.protocol}
        </Chip>
        <Chip className="font-mono">{meta.route}</Chip>
        <Chip className={entry.hasKey ? 'bg-key-text/12 text-key-text' : ''}>{meta.key}</Chip>
        {meta.lastUsed && <Chip>{meta.lastUsed}</Chip>}
      </span>
    </>
  );
}

const Chip = ({ className = '', children }: { className?: string; children: string }) => (
  <span className={`rounded-md px-1.5 py-0.5 wrap-anywhere ${className}`}>{children}</span>
);
