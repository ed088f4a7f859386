import { useEffect, useRef, useState } from 'react';
import type { MarketRelease } from '../../../../../contracts/marketplace/records.ts';
import {
  install,
  noteInstallFailure,
  useMarketplaceStore,
} from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { useUIStore } from '../../../../store/ui/ui-store.ts';
import { installProgressLabel } from '../format.ts';
import { Messages, Pill } from '../layout.tsx';
import { InstallProgressBar } from './InstallProgressBar.tsx';

interface InstallControlProps {
  familyId: string;
  variantId: string;
  release: MarketRelease;
  /** Names the release where its surroundings don't. */
  caption?: string;
  isCompact?: boolean;
}

/** The install button of one release, with its progress and its outcome. */
export function InstallControl(props: InstallControlProps) {
  const { familyId, variantId, release, caption, isCompact } = props;
  const t = useT();
  const { release_id, artifact_sha256, version, manifest_app_id } = release;
  const progress = useMarketplaceStore((state) => state.installProgress.get(release_id));
  const [outcome, setOutcome] = useState<{ appId?: string; error?: string }>({});
  const { appId, error } = outcome;
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  async function start() {
    setOutcome({});
    const ids = { family_id: familyId, variant_id: variantId, release_id };
    const reply = await install({ ...ids, artifact_sha256, version, manifest_app_id });
    if (reply.ok) return setOutcome({ appId: reply.app_id });
    if ('errorCode' in reply && reply.errorCode === 'E_CONFLICT_USER_CANCEL') return;
    if (isShown.current) return setOutcome({ error: reply.error });
    noteInstallFailure({ familyId, appId: manifest_app_id, error: reply.error });
  }

  const idleLabel = t(appId ? 'marketBrowse.open' : 'marketBrowse.install');
  return (
    <div className="flex max-w-72 shrink-0 flex-col items-end gap-2 text-right">
      <Pill
        tone={isCompact ? 'quiet' : 'primary'}
        size={isCompact ? 'sm' : 'md'}
        isBusy={progress !== undefined}
        onClick={appId ? () => useUIStore.getState().selectKivo(appId) : start}
      >
        {progress ? installProgressLabel(progress, t) : idleLabel}
      </Pill>
      {caption && <p className="max-w-full truncate text-xs text-muted">{caption}</p>}
      {progress && <InstallProgressBar progress={progress} isCompact={isCompact} />}
      <Messages
        success={appId && t('marketBrowse.installed', { id: appId })}
        error={error && t('marketBrowse.installFailed', { error })}
      />
    </div>
  );
}
