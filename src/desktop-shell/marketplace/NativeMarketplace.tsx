import { Button, type ButtonProps, cx } from '@kivostrell/ui';
import { Compass, Import, Settings, Upload } from 'lucide-react';
import { type ChangeEvent, useEffect, useRef, useState } from 'react';
import {
  forgetInstallFailures,
  type InstallFailure,
  refreshListings,
  useMarketplaceStore,
} from '../../store/marketplace-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { translateFamily } from './native/format.ts';
import { Messages } from './native/layout.tsx';
import { MarketplaceConfigPanel } from './native/MarketplaceConfigPanel.tsx';
import { MarketplaceFamilyDetail } from './native/MarketplaceFamilyDetail.tsx';
import { MarketplaceListView } from './native/MarketplaceListView.tsx';
import { MarketplacePublishView } from './native/MarketplacePublishView.tsx';

type View = { kind: 'list' | 'publish' | 'config' } | { kind: 'detail'; familyId: string };

export function NativeMarketplace() {
  const t = useT();
  const [view, setView] = useState<View>({ kind: 'list' });
  const [importOutcome, setImportOutcome] = useState<'imported' | 'failed'>();
  const filePicker = useRef<HTMLInputElement>(null);
  useEffect(() => void refreshListings(), []);

  function show(next: View) {
    setView(next);
    setImportOutcome(undefined);
    forgetInstallFailures();
    if (next.kind === 'list') void refreshListings();
  }

  async function importPickedFile({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    target.value = '';
    if (!file) return;
    const result = await (await import('../install/import-package.ts')).importKivoFile(file);
    // Without an error, the user has declined.
    setImportOutcome(result.ok ? 'imported' : result.error ? 'failed' : undefined);
  }

  return (
    <div className="market-page relative flex min-h-0 flex-1 flex-col">
      <div className="flex items-center gap-1 border-b border-line px-4 py-2">
        <PillItem
          icon={Compass}
          label={t('marketPage.discover')}
          active={view.kind === 'list' || view.kind === 'detail'}
          onClick={() => show({ kind: 'list' })}
        />
        <PillItem
          icon={Upload}
          label={t('marketPage.publish')}
          active={view.kind === 'publish'}
          onClick={() => show({ kind: 'publish' })}
        />
        <PillItem
          icon={Import}
          label={t('marketPage.import')}
          onClick={() => filePicker.current?.click()}
        />
        <input ref={filePicker} type="file" accept=".kivo" hidden onChange={importPickedFile} />
        <div className="flex-1 px-2">
          <Messages
            success={importOutcome === 'imported' ? t('marketPage.imported') : undefined}
            error={importOutcome === 'failed' ? t('marketPage.importFailed') : undefined}
          />
          <InstallFailures />
        </div>
        <PillItem
          icon={Settings}
          label={t('marketPage.settings')}
          active={view.kind === 'config'}
          onClick={() => show({ kind: 'config' })}
        />
      </div>
      <div key={view.kind} className="min-h-0 flex-1 overflow-y-auto">
        {view.kind === 'list' && (
          <MarketplaceListView onSelect={(familyId) => show({ kind: 'detail', familyId })} />
        )}
        {view.kind === 'detail' && (
          <MarketplaceFamilyDetail familyId={view.familyId} onBack={() => show({ kind: 'list' })} />
        )}
        {view.kind === 'publish' && (
          <MarketplacePublishView onGoToSettings={() => show({ kind: 'config' })} />
        )}
        {view.kind === 'config' && <MarketplaceConfigPanel />}
      </div>
    </div>
  );
}

/** Of installs that went on after the user had left the app's page. */
function InstallFailures() {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const failures = useMarketplaceStore((state) => state.unseenInstallFailures);
  const listings = useMarketplaceStore((state) => state.listings);
  const describe = ({ familyId, appId, error }: InstallFailure) => {
    const listing = listings.find(({ family }) => family.family_id === familyId);
    const name = listing ? translateFamily(listing.family, locale).title : appId;
    return t('marketBrowse.installFailed', { error: `${name}: ${error}` });
  };
  return failures.map((failure) => <Messages key={describe(failure)} error={describe(failure)} />);
}

interface PillItemProps extends Pick<ButtonProps, 'icon' | 'onClick'> {
  label: string;
  active?: boolean;
}

function PillItem({ label, active, ...button }: PillItemProps) {
  return (
    <Button
      {...button}
      tone={active ? 'primary' : 'quiet'}
      aria-current={active ? 'page' : undefined}
      className={cx('rounded-full', active && 'font-semibold')}
    >
      {label}
    </Button>
  );
}
