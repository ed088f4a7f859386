import type { ProviderRefreshToast } from '../../model-config/setup/index.ts';

/** Always mounted, because a screen reader announces only changes inside an existing live region. */
export function ProviderRefreshToastPill({ toast }: { toast: ProviderRefreshToast | null }) {
  const isSuccess = toast?.kind === 'success';
  return (
    <span role="status" className="min-w-0">
      {toast && (
        <span
          title={toast.message}
          className={`block max-w-60 truncate rounded-full px-2 py-0.5 text-xs ${
            isSuccess ? 'bg-done-text/12 text-done-text' : 'bg-danger-text/12 text-danger-text'
          }`}
        >
          {isSuccess ? '✓ ' : '! '}
          {toast.message}
        </span>
      )}
    </span>
  );
}
