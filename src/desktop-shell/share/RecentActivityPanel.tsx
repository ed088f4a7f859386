import { Button, cx, Dialog, IconButton } from '@kivostrell/ui';
import { Download, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { AuditRowRead } from '../../../contracts/ipc/share.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import {
  buildAuditCsvFilename,
  exportAuditRowsToCsv,
  formatAuditMethod,
  formatAuditTimestampForDisplay,
} from './audit-format.ts';
import { downloadBlob } from './download-blob.ts';
import { ErrorNote } from './ErrorNote.tsx';

const PREVIEW_ROWS = 10;
const TABLE_ROWS = 100;

export function RecentActivityPanel(props: { shortcode: string; onViewAll(): void }) {
  const t = useT();
  const { rows, isLoading, error, load } = useAuditRows(props.shortcode, PREVIEW_ROWS);
  return (
    <div className="flex flex-col gap-1 border-t border-line pt-2 text-xs">
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{t('shareActivity.title')}</h2>
        <IconButton
          icon={RefreshCw}
          label={t('shareActivity.refresh')}
          isBusy={isLoading}
          onClick={load}
        />
      </div>
      <ErrorNote error={error} />
      {!error && !isLoading && rows.length === 0 && (
        <p className="text-muted italic">{t('shareActivity.empty')}</p>
      )}
      {!error &&
        rows.map((row) => (
          <p key={row.id} className="flex gap-2 whitespace-nowrap">
            <span className="text-muted tabular-nums">
              {formatAuditTimestampForDisplay(row.ts)}
            </span>
            <span className={cx('truncate', toneOf(row))}>{formatAuditMethod(row)}</span>
          </p>
        ))}
      {rows.length > 0 && (
        <Button tone="link" size="sm" className="self-start" onClick={props.onViewAll}>
          {t('shareActivity.viewAll')}
        </Button>
      )}
    </div>
  );
}

export function ActivityDialog({ shortcode, onClose }: { shortcode: string; onClose(): void }) {
  const t = useT();
  const { rows, isLoading, error, load } = useAuditRows(shortcode, TABLE_ROWS);
  const saveCsv = () => {
    const csv = new Blob([exportAuditRowsToCsv(rows)], { type: 'text/csv;charset=utf-8' });
    downloadBlob(csv, buildAuditCsvFilename(shortcode));
  };
  return (
    <Dialog
      open
      size="lg"
      title={t('shareActivity.modalTitle')}
      closeLabel={t('shell.close')}
      onClose={onClose}
      actions={
        <>
          <Button icon={RefreshCw} isBusy={isLoading} onClick={load}>
            {t('shareActivity.refresh')}
          </Button>
          <Button icon={Download} disabled={rows.length === 0} onClick={saveCsv}>
            {t('shareActivity.exportCsv')}
          </Button>
        </>
      }
    >
      <ErrorNote error={error} />
      <table
        // biome-ignore lint/a11y/noNoninteractiveTabindex: lets the keyboard scroll a long table
        tabIndex={0}
        className="w-full text-left font-mono text-xs whitespace-nowrap [&_:is(td,th)]:px-2 [&_:is(td,th)]:py-1.5"
      >
        <thead className="text-muted">
          <tr>
            {(['time', 'method', 'status', 'session'] as const).map((column) => (
              <th key={column}>{t(`shareActivity.${column}`)}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => (
            <tr key={row.id} className={cx('border-t border-line', toneOf(row))}>
              <td>{formatAuditTimestampForDisplay(row.ts)}</td>
              <td title={row.error ?? ''} className="w-full max-w-0 truncate">
                {formatAuditMethod(row)}
              </td>
              <td>{row.status}</td>
              <td title={row.session_id}>{row.session_id.slice(0, 10)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </Dialog>
  );
}

const toneOf = (row: AuditRowRead) => row.status === 'error' && 'text-danger-text';

/** A failed load keeps the rows of the one before. */
function useAuditRows(shortcode: string, limit: number) {
  const [rows, setRows] = useState<AuditRowRead[]>([]);
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState<string>();
  const load = useCallback(async () => {
    setLoading(true);
    setError(undefined);
    await desktopAPI()
      ?.share?.getRecentAudit?.(shortcode, limit)
      .then(setRows, (failure) => setError(messageOf(failure)));
    setLoading(false);
  }, [shortcode, limit]);
  useEffect(() => void load(), [load]);
  return { rows, isLoading, error, load };
}
