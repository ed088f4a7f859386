import type { Endpoint } from '@kivostrell/model-catalog/types';
import { useT } from '../../store/ui/ui-store.ts';
import { ProtocolPopover } from './ProtocolPopover.tsx';

/** For a provider that speaks several protocols: which one is used. */
export function ProtocolPill(props: {
  endpoints: readonly Endpoint[];
  selected: Endpoint;
  onChange(endpoint: Endpoint): void;
}) {
  const { endpoints, selected, onChange } = props;
  const t = useT();
  if (endpoints.length < 2) return null;
  return (
    <ProtocolPopover
      title={t.protocol}
      shown={selected.protocol}
      options={endpoints.map((endpoint) => ({
        id: `${endpoint.protocol} ${endpoint.baseUrl}`,
        name: endpoint.protocol,
        isShown: endpoint.protocol === selected.protocol && endpoint.baseUrl === selected.baseUrl,
        url: endpoint.baseUrl,
        onChoose: () => onChange(endpoint),
      }))}
    />
  );
}
