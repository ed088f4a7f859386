import { Button } from '@kivostrell/ui';
import { useCallback, useEffect, useState } from 'react';
import type { AppUpdateState, CheckResult } from '../../../contracts/install/update-state.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { looseVersionGt } from '../../../contracts/package/loose-version.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';

const POLL_RETRY_MS = 500;

type Work = 'check' | 'install' | 'skip';

/** Whether the app has an update, with buttons to look for, install or skip it. */
export function AppUpdates({ appId }: { appId: string }) {
  const t = useT();
  const [state, setState] = useState<AppUpdateState | null>();
  const [work, setWork] = useState<Work>();
  const [outcome, setOutcome] = useState<{ text?: string; error?: string }>({});
  const read = useCallback(async () => {
    setState((await desktopAPI()?.appUpdateRead?.({ app_id: appId })) ?? null);
  }, [appId]);
  useEffect(() => void read().catch(console.warn), [read]);
  if (!state) return null;

  const { latest_known_version: latest, skipped_version, last_check_error } = state;
  const isNewer = latest !== null && looseVersionGt(latest, state.installed_version);
  const isSkipped = isNewer && latest === skipped_version;
  const error = outcome.error ?? last_check_error;

  async function run(name: Work, action: () => Promise<string | undefined>) {
    setWork(name);
    setOutcome({});
    try {
      setOutcome({ text: await action() });
    } catch (failure) {
      setOutcome({ error: messageOf(failure) });
    }
    await read().catch(console.warn);
    setWork(undefined);
  }

  const check = async () => {
    await findUpdates();
    const found = await desktopAPI()?.appUpdateRead?.({ app_id: appId });
    const {
      latest_known_version: version,
      installed_version,
      last_check_error: failed,
    } = found ?? {};
    const isCurrent = !failed && !(version && looseVersionGt(version, installed_version ?? ''));
    return isCurrent ? t('appInfo.upToDate') : undefined;
  };

  const install = async () => {
    const update = (await findUpdates()).find(({ app_id }) => app_id === appId);
    if (!update) return undefined;
    const reply = await desktopAPI()?.appUpdateInstall?.({ update });
    // A "no" is no failure: the panel goes on offering the update.
    if (reply && 'declined' in reply) return undefined;
    if (!reply?.ok) throw new Error(reply?.error);
    const updated = t('appInfo.updated', { version: reply.installed_version });
    return reply.keeps_own_work ? `${updated} ${t('appInfo.keptWork')}` : updated;
  };

  const skip = async (version: string) => {
    const reply = await desktopAPI()?.appUpdateSkip?.({ app_id: appId, version });
    if (reply?.ok === false) throw new Error(reply.error);
    return undefined;
  };

  const offer = isSkipped ? 'appInfo.skipped' : 'appInfo.updateAvailable';
  return (
    <section>
      <h3 className="mb-1.5 text-xs font-medium text-muted">{t('appInfo.updates')}</h3>
      <p role="status" className="empty:hidden">
        {outcome.text ?? (isNewer ? t(offer, { version: latest }) : '')}
      </p>
      {error && !outcome.text && (
        <p className="text-danger-text">{t('appInfo.updateFailed', { reason: error })}</p>
      )}
      <div className="mt-1.5 flex flex-wrap gap-1.5">
        {isNewer && !isSkipped && (
          <>
            <Button
              size="sm"
              tone="primary"
              isBusy={work === 'install'}
              disabled={work !== undefined}
              onClick={() => run('install', install)}
            >
              {t('appInfo.install')}
            </Button>
            <Button
              size="sm"
              disabled={work !== undefined}
              onClick={() => run('skip', () => skip(latest))}
            >
              {t('appInfo.skip')}
            </Button>
          </>
        )}
        <Button
          size="sm"
          isBusy={work === 'check'}
          disabled={work !== undefined}
          onClick={() => run('check', check)}
        >
          {t('appInfo.checkForUpdates')}
        </Button>
      </div>
    </section>
  );
}

/** Waits for a check that is already running, and then makes its own. */
async function findUpdates(): Promise<CheckResult[]> {
  for (;;) {
    const reply = await desktopAPI()?.appUpdateCheckNow?.();
    if (!reply?.ok) throw new Error(reply?.error);
    if ('updates' in reply) return reply.updates;
    await new Promise((resolve) => setTimeout(resolve, POLL_RETRY_MS));
  }
}
