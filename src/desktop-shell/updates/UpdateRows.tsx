import { Button, Switch } from '@kivostrell/ui';
import { FlaskConical, Info } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { UpdateCheckReply } from '../../../contracts/ipc/desktop-update.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import {
  dismissUpdateFailure,
  refreshUpdateStatus,
  type UpdateStatus,
  useUpdateStore,
} from '../../store/update-store.ts';
import type { Translate } from '../../texts/catalog.ts';
import { SettingsRow } from '../settings/SettingsRow.tsx';
import { UpdatePill } from './UpdatePill.tsx';

const MESSAGE_MS = 5000;

type Check = 'idle' | 'checking' | UpdateCheckReply;

/** The settings page's rows for the desktop's version and its update channel. */
export function UpdateRows() {
  return (
    <>
      <VersionRow />
      {desktopAPI()?.hasUpdateFeed && <BetaRow />}
    </>
  );
}

function VersionRow() {
  const t = useT();
  const status = useUpdateStore((state) => state.status);
  const [version, setVersion] = useState(__APP_VERSION__);
  const [check, setCheck] = useState<Check>('idle');
  useEffect(() => {
    void refreshUpdateStatus();
    desktopAPI()
      ?.getAppVersion?.()
      .then(setVersion, () => {});
  }, []);
  useEffect(() => {
    if (typeof check === 'string' || (check.ok && check.hasUpdate)) return;
    const timer = setTimeout(setCheck, MESSAGE_MS, 'idle');
    return () => clearTimeout(timer);
  }, [check]);

  async function checkNow(): Promise<void> {
    dismissUpdateFailure();
    setCheck('checking');
    setCheck((await desktopAPI()?.checkForUpdate?.()) ?? { ok: false, error: '' });
  }

  const hasFeed = desktopAPI()?.hasUpdateFeed;
  const idleText = hasFeed ? '' : t('updates.noFeed');
  const message = describeStatus(status, t) ?? describeCheck(check, t, idleText);
  return (
    <SettingsRow
      icon={Info}
      title={t('settings.version')}
      description={
        <>
          v{version}
          <span role="status" className={message.isError ? 'text-danger' : undefined}>
            {message.text && ` · ${message.text}`}
          </span>
        </>
      }
    >
      {status.kind !== 'none' && status.kind !== 'failed' ? (
        <UpdatePill />
      ) : (
        hasFeed && (
          <Button size="sm" isBusy={check === 'checking'} onClick={checkNow}>
            {t('updates.check')}
          </Button>
        )
      )}
    </SettingsRow>
  );
}

interface Message {
  text: string;
  isError?: boolean;
}

function describeStatus(status: UpdateStatus, t: Translate): Message | undefined {
  if (status.kind === 'none') return undefined;
  if (status.kind === 'failed') {
    return { text: t('updates.downloadFailed', { error: status.error }), isError: true };
  }
  if (status.kind !== 'manual') return { text: '' };
  const { version, download } = status.migration;
  const text = download.error || t('updates.needsManualInstall', { version });
  return { text, isError: download.state === 'error' };
}

function describeCheck(check: Check, t: Translate, idleText: string): Message {
  if (typeof check === 'string') return { text: idleText };
  if (!check.ok) {
    if (check.dev) return { text: t('updates.skippedInDev') };
    const error = check.error || t('updates.unknownError');
    return { text: t('updates.checkFailed', { error }), isError: true };
  }
  return check.hasUpdate
    ? { text: t('updates.found', { version: check.remoteVersion ?? '' }) }
    : { text: t('updates.upToDate', { version: check.currentVersion }) };
}

function BetaRow() {
  const t = useT();
  const [isOn, setOn] = useState(false);
  const show = (answer: Promise<{ beta: boolean }> | undefined) =>
    answer?.then(
      ({ beta }) => setOn(beta),
      () => {},
    );
  // biome-ignore lint/correctness/useExhaustiveDependencies: `show` only sets state
  useEffect(() => void show(desktopAPI()?.getUpdateChannel?.()), []);
  return (
    <SettingsRow
      icon={FlaskConical}
      title={t('updates.beta')}
      description={t('updates.betaDetail')}
    >
      <Switch
        aria-label={t('updates.beta')}
        checked={isOn}
        onCheckedChange={(beta) => show(desktopAPI()?.setUpdateChannel?.({ beta }))}
      />
    </SettingsRow>
  );
}
