// The progress of a desktop update's download.

export interface UpdateDownloadProgress {
  /** 0 to 100. */
  percent: number | null;
  transferred: number | null;
  total: number | null;
  bytesPerSecond: number | null;
}

/** A download has begun, but no figure is known yet. */
export const createPendingUpdateProgress = (): UpdateDownloadProgress => coerceUpdateProgress({});

/** A bare number counts as the percentage. */
export function coerceUpdateProgress(report: unknown): UpdateDownloadProgress {
  const given: Record<string, unknown> =
    typeof report === 'number' ? { percent: report } : Object(report);
  const read = (name: string) => (Number.isFinite(given[name]) ? Number(given[name]) : null);
  const [transferred, total] = [read('transferred'), read('total')];
  const share = transferred !== null && total && total > 0 ? (transferred / total) * 100 : null;
  const percent = read('percent') ?? share;
  return {
    percent: percent === null ? null : Math.floor(Math.min(100, Math.max(0, percent))),
    transferred,
    total,
    bytesPerSecond: read('bytesPerSecond'),
  };
}

export const formatUpdateDownloading = (label: string, { percent }: UpdateDownloadProgress) =>
  percent === null ? `${label}…` : `${label} ${percent}%`;
