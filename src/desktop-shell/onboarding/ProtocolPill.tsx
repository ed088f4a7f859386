import type { Endpoint } from '@kivostrell/model-catalog/types';
import { useT } from '../../store/translate.ts';
import { ProtocolMenu } from './ProtocolMenu.tsx';

/** Shows the selected protocol of a provider that supports several. */
export function ProtocolPill(props: {
  endpoints: readonly Endpoint[];
  selected: Endpoint;
  onChange(endpoint: Endpoint): void;
}) {
  const { endpoints, selected, onChange } = props;
  const t = useT();
  if (endpoints.length < 2) return null;
  return (
    <ProtocolMenu
      title={t('setup.protocol')}
      shown={selected.protocol}
      options={endpoints.map((endpoint) => ({
        id: `${endpoint.protocol} ${endpoint.baseUrl}`,
        name: endpoint.protocol,
        isSelected:
          endpoint.protocol === selected.protocol && endpoint.baseUrl === selected.baseUrl,
        url: endpoint.baseUrl,
        onChoose: () => onChange(endpoint),
      }))}
    />
  );
}
