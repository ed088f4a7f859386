import type { ProviderRefreshToast } from '../../model-config/setup/index.ts';

/** Stands there before there is a notice: a screen reader only tells of changes within it. */
export function ProviderRefreshToastPill({ toast }: { toast: ProviderRefreshToast | null }) {
  const isGood = toast?.kind === 'success';
  return (
    <span role="status" className="min-w-0">
      {toast && (
        <span
          title={toast.message}
          className={`block max-w-60 truncate rounded-full px-2 py-0.5 text-xs ${
            isGood ? 'bg-done-text/12 text-done-text' : 'bg-danger-text/12 text-danger-text'
          }`}
        >
          {isGood ? '✓ ' : '! '}
          {toast.message}
        </span>
      )}
    </span>
  );
}
