import { Button } from '@kivostrell/ui';
import { useState } from 'react';
import { appViewAPI } from '../../hooks/app-view-api.ts';
import { useT } from '../../store/translate.ts';

interface MissingLibrariesNoticeProps {
  appId: string;
  names: readonly string[];
}

export function MissingLibrariesNotice({ appId, names }: MissingLibrariesNoticeProps) {
  const t = useT();
  const [isLoading, setIsLoading] = useState(false);

  /** Loading the app tries the downloads again. */
  function tryAgain() {
    setIsLoading(true);
    appViewAPI
      .reload(appId)
      .catch(console.warn)
      .finally(() => setIsLoading(false));
  }

  return (
    <div
      role="alert"
      className="flex items-center gap-4 border-b border-line bg-raised px-6 py-3 text-sm"
    >
      <p className="min-w-0 flex-1 select-text wrap-anywhere">
        {t('appSurface.missingLibraries', { names: names.join(', ') })}
      </p>
      <Button isBusy={isLoading} onClick={tryAgain}>
        {t('shell.tryAgain')}
      </Button>
    </div>
  );
}
