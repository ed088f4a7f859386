import { Button } from '@kivostrell/ui';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';

/** Tells of deleted apps whose files are still on disk. */
export function FailedDeletions() {
  const t = useT();
  const failures = useAppStore((state) => state.failedDeletions);
  const { retryDeletion, dismissFailedDeletion } = useAppStore.getState();
  return failures.map((failure) => (
    <div
      key={failure.appId}
      role="alert"
      className="rounded-lg bg-danger/10 p-2.5 text-xs wrap-anywhere"
    >
      <p>{t('sidebar.deleteFailed', { name: failure.appName })}</p>
      {failure.error && (
        <p title={failure.error} className="mt-1 line-clamp-2 text-muted">
          {failure.error}
        </p>
      )}
      <div className="mt-2 flex gap-1">
        <Button size="sm" onClick={() => void retryDeletion(failure)}>
          {t('shell.tryAgain')}
        </Button>
        <Button size="sm" tone="quiet" onClick={() => dismissFailedDeletion(failure.appId)}>
          {t('shell.close')}
        </Button>
      </div>
    </div>
  ));
}
