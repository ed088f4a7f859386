// The history of routes that worked. It only shows them; its host fills a form or switches.
import { useEffect, useState } from 'react';
import { findLiveConfigId } from '../../model-config/live-saved-config.ts';
import { loadSavedConfigs, type SavedModelConfig } from '../../model-config/saved-configs.ts';
import { useT } from '../../store/ui/ui-store.ts';
import { Icon } from '../Icon.tsx';
import { metaParts, type SavedConfigMeta, savedConfigMeta } from './saved-config-display.ts';

export interface SavedConfigListProps {
  onSelectConfig(entry: SavedModelConfig): void;
  /** Without it nothing can be deleted. The entry in use stays until the list is read again. */
  onDeleteConfig?(id: string, isInUse: boolean): void;
  /** Two lines for each entry, for a small place. */
  compact?: boolean;
  /** Every change reads the list again. */
  reloadKey?: number;
  /** The entry that is being applied; none can be chosen meanwhile. */
  busyId?: string | null;
}

export function SavedConfigList(props: SavedConfigListProps) {
  const { onSelectConfig, onDeleteConfig, compact = false, reloadKey = 0, busyId = null } = props;
  const t = useT();
  const { entries, liveId, dropEntry } = useSavedConfigs(reloadKey);
  if (!entries || (compact && entries.length === 0)) return null;
  if (entries.length === 0) return <p className="text-muted">{t.noSavedConfigs}</p>;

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
        <button
          type="button"
          title={`${entry.label}\n${metaParts(meta).join(' · ')}`}
          aria-current={isInUse}
          disabled={busyId !== null}
          onClick={() => onSelectConfig(entry)}
          className={`w-full cursor-pointer text-left hover:enabled:bg-(--kivo-interactive-hover) ${look} ${
            isBusy || !compact ? 'disabled:cursor-wait' : 'disabled:cursor-not-allowed'
          } ${isBusy ? '' : 'disabled:opacity-55'}`}
        >
          <Entry
            entry={entry}
            meta={meta}
            isInUse={isInUse}
            isBusy={isBusy}
            hasBin={onDeleteConfig !== undefined}
          />
        </button>
        {!compact && onDeleteConfig && (
          <button
            type="button"
            title={t.deleteConfig}
            aria-label={`${t.deleteConfig} ${entry.label}`}
            disabled={busyId !== null}
            className="icon-button absolute top-3 right-3 hover:enabled:text-danger-text! disabled:opacity-50"
            onClick={() => {
              if (!isInUse) dropEntry(entry.id);
              onDeleteConfig(entry.id, isInUse);
            }}
          >
            <Icon name="trash" />
          </button>
        )}
      </li>
    );
  });
  if (!compact) return <ul className="flex flex-col gap-2">{list}</ul>;
  return (
    <div>
      <p className="px-2.5 py-1.5 text-xs font-semibold tracking-wide text-muted uppercase">
        {t.savedConfigs}
      </p>
      <ul className="max-h-35 overflow-y-auto">{list}</ul>
    </div>
  );
}

/** Nothing before the first answer; the list stays while it is read again. */
function useSavedConfigs(reloadKey: number) {
  const [entries, setEntries] = useState<readonly SavedModelConfig[]>();
  const [liveId, setLiveId] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key reads the list again
  useEffect(() => {
    let isWanted = true;
    void Promise.all([loadSavedConfigs(), findLiveConfigId()]).then(([loaded, id]) => {
      if (!isWanted) return;
      setEntries(loaded);
      setLiveId(id);
    });
    return () => {
      isWanted = false;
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
  hasBin: boolean;
}

function CompactEntry({ entry, meta, isInUse, isBusy }: EntryProps) {
  return (
    <>
      <span className="flex items-center gap-2 font-semibold">
        <span className="min-w-0 flex-1 truncate">
          {isBusy && <span className="text-xs">... </span>}
          {entry.label}
        </span>
        {isInUse && <Icon name="check" className="size-4 shrink-0 text-accent-text" />}
      </span>
      <span className="block truncate text-xs text-muted">
        {metaParts({ ...meta, lastUsed: '' }).join(' · ')}
      </span>
    </>
  );
}

function Card({ entry, meta, isInUse, isBusy, hasBin }: EntryProps) {
  const t = useT();
  return (
    <>
      <span className={`flex items-center gap-2 ${hasBin ? 'pr-8' : ''}`}>
        <span className="truncate font-semibold">
          {isBusy && '... '}
          {entry.label}
        </span>
        {isInUse && (
          <Chip className="shrink-0 bg-done-text/12 text-xs text-done-text">{t.configInUse}</Chip>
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
