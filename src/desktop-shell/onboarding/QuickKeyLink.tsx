import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { desktopAPI } from '../../desktop-api.ts';
import { localizedProviderLabel } from '../../model-config/catalog-migration.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';
import { Icon } from '../Icon.tsx';
import { ProviderRowLogo } from './ProviderRowLogo.tsx';

/** Opens the provider's page on which people get their key. */
export function QuickKeyLink(props: { provider: ProviderEntry | undefined; active: boolean }) {
  const t = useT();
  const isZh = useUIStore((state) => state.locale === 'zh');
  const provider = props.active ? props.provider : undefined;
  return (
    <button
      type="button"
      disabled={!provider}
      title={
        provider
          ? `${localizedProviderLabel(provider, isZh)} → ${provider.dashboardUrl}`
          : t.pickProviderFirst
      }
      className="-my-1 ml-auto flex shrink-0 cursor-pointer items-center gap-1.5 rounded-lg px-2 py-1 font-semibold text-accent-text hover:bg-accent/12 disabled:cursor-default disabled:bg-transparent disabled:font-normal disabled:text-muted disabled:opacity-55"
      onClick={() => provider && openOutside(provider.dashboardUrl)}
    >
      {provider && <ProviderRowLogo key={provider.id} provider={provider} size={14} />}
      {t.getKey}
      <Icon name="open" className="size-3.5" />
    </button>
  );
}

function openOutside(url: string): void {
  const open = desktopAPI()?.openExternal;
  if (open) void open(url);
  else window.open(url, '_blank', 'noopener');
}
