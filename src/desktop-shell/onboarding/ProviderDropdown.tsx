import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import {
  findProviderByLegacyLabel,
  localizedProviderLabel,
} from '../../model-config/catalog-migration.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';
import { SearchableSelect } from '../SearchableSelect.tsx';
import { ProviderRowLogo } from './ProviderRowLogo.tsx';

/** Takes a provider's label in either language, and hands back the one of the current language. */
export function ProviderDropdown(props: {
  value: string;
  options: readonly ProviderEntry[];
  onChange(label: string): void;
}) {
  const { value, options, onChange } = props;
  const t = useT();
  const isZh = useUIStore((state) => state.locale === 'zh');
  return (
    <SearchableSelect
      label={t.provider}
      value={findProviderByLegacyLabel(options, value)?.id ?? ''}
      items={options.map((provider) => ({
        value: provider.id,
        label: localizedProviderLabel(provider, isZh),
        searchText: searchTextOf(provider),
        leading: <ProviderRowLogo provider={provider} size={20} />,
        trailing: <RegionBadge region={provider.region} />,
      }))}
      onChange={(id) => {
        const provider = options.find((option) => option.id === id);
        onChange(provider ? localizedProviderLabel(provider, isZh) : id);
      }}
      placeholder={t.selectProvider}
      searchPlaceholder={t.searchProviders}
      emptyText={t.noMatchingProviders}
    />
  );
}

const searchTextOf = ({ name, label, shortName, id, region }: ProviderEntry) =>
  [name, label.en, label.zh ?? '', shortName, id, region].join(' ');

function RegionBadge({ region }: Pick<ProviderEntry, 'region'>) {
  const t = useT();
  const isChina = region === 'china';
  return (
    <span
      className={`shrink-0 rounded-md px-1.5 py-0.5 text-xs ${
        isChina ? 'bg-done-text/12 text-done-text' : 'bg-warn-text/12 text-warn-text'
      }`}
    >
      {isChina ? t.chinaRegion : t.globalRegion}
    </span>
  );
}
