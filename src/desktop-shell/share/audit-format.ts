import type { AuditRow } from '../../../contracts/ipc/share.ts';

export const formatAuditMethod = ({ method, key }: Pick<AuditRow, 'method' | 'key'>) =>
  key ? `${method}(${key})` : method;

export const formatAuditTimestampForDisplay = (ts: number) => new Date(ts).toLocaleString();

const formatAuditTimestampIso = (ts: number) => new Date(ts).toISOString();

/** A spreadsheet would run a visitor's text as a formula. */
const defuse = (text: string | null) => text?.replace(/^[=+\-@\t\r]/, "'$&");

const columns: Record<string, (row: AuditRow) => string | number | null | undefined> = {
  ts_iso: (row) => formatAuditTimestampIso(row.ts),
  ts_epoch_ms: (row) => row.ts,
  method: (row) => defuse(row.method),
  key: (row) => defuse(row.key),
  status: (row) => row.status,
  error: (row) => defuse(row.error),
  session_id: (row) => row.session_id,
  shortcode: (row) => row.shortcode,
  app_id: (row) => row.app_id,
  visitor_ip_hint: (row) => row.visitor_ip_hint,
};

function csvEscape(value: string | number | null | undefined): string {
  const text = String(value ?? '');
  return /[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export function exportAuditRowsToCsv(rows: AuditRow[]): string {
  const lines = rows.map((row) => Object.values(columns).map((read) => csvEscape(read(row))));
  return [Object.keys(columns), ...lines].map((cells) => `${cells.join()}\n`).join('');
}

export function buildAuditCsvFilename(shortcode: string, now = new Date()): string {
  const date = now.getFullYear() * 10_000 + (now.getMonth() + 1) * 100 + now.getDate();
  return `share-audit-${shortcode.replace(/[^\w-]/g, '_')}-${date}.csv`;
}
