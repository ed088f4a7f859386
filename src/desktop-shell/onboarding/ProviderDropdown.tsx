import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { SearchableSelect } from '@kivostrell/ui';
import {
  findProviderByLegacyLabel,
  localizedProviderLabel,
} from '../../model-config/catalog-migration.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { ProviderRowLogo } from './ProviderRowLogo.tsx';

/** `value` is a provider's label in either language; `onChange` gets it in the current one. */
export function ProviderDropdown(props: {
  value: string;
  options: readonly ProviderEntry[];
  onChange(label: string): void;
}) {
  const { value, options, onChange } = props;
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  return (
    <SearchableSelect
      label={t('setup.provider')}
      value={findProviderByLegacyLabel(options, value)?.id ?? ''}
      items={options.map((provider) => ({
        value: provider.id,
        label: localizedProviderLabel(provider, locale),
        searchText: searchTextOf(provider),
        leading: <ProviderRowLogo provider={provider} size={20} />,
        trailing: <RegionBadge region={provider.region} />,
      }))}
      onChange={(id) => {
        const provider = options.find((option) => option.id === id);
        onChange(provider ? localizedProviderLabel(provider, locale) : id);
      }}
      placeholder={t('setup.selectProvider')}
      searchPlaceholder={t('setup.searchProviders')}
      emptyText={t('setup.noMatchingProviders')}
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
      {isChina ? t('setup.chinaRegion') : t('setup.globalRegion')}
    </span>
  );
}
