import type { Endpoint, ProtocolKind } from '@kivostrell/model-catalog/types';
import type { SetupProbeStatus } from '../../model-config/probe-decisions.ts';
import type { ProtocolProbe } from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';
import { ProtocolMenu } from './ProtocolMenu.tsx';
import { endpointUrlForDisplay, protocolChoices } from './protocol-choices.ts';

/** The protocol used for a custom base URL; "Change" lists the probe results. */
export function ConnectionProtocolPill(props: {
  probe: ProtocolProbe;
  catalogEndpoints?: readonly Endpoint[];
  onChange(protocol: ProtocolKind): void;
}) {
  const { probe, catalogEndpoints = [], onChange } = props;
  const t = useT();
  const { listed, shown } = protocolChoices(probe, catalogEndpoints);
  return (
    <ProtocolMenu
      title={t('setup.currentProtocol')}
      shown={shown}
      isGuess={probe.guessFallback}
      options={listed.map((protocol) => {
        const row = probe[protocol];
        const catalogEndpoint = catalogEndpoints.find((entry) => entry.protocol === protocol);
        return {
          id: protocol,
          name: protocol,
          isSelected: protocol === shown,
          details: (
            <>
              <span className={`text-xs ${badgeColors[row.status]}`}>
                {badgeText(row.status, t)}
              </span>
              {row.latencyMs !== undefined && row.status !== 'idle' && (
                <span className="ml-auto text-xs text-muted tabular-nums">{row.latencyMs}ms</span>
              )}
            </>
          ),
          url: endpointUrlForDisplay(protocol, row, catalogEndpoint),
          onChoose: () => onChange(protocol),
        };
      })}
    />
  );
}

const badgeColors: Record<SetupProbeStatus, string> = {
  ok: 'text-done-text',
  catalog: 'text-accent-text',
  'reachable-only': 'text-warn-text',
  fail: 'text-danger-text',
  probing: 'text-accent-text',
  idle: 'text-muted',
};

function badgeText(status: SetupProbeStatus, t: Translate): string {
  if (status === 'reachable-only') return t('setup.protocolReachable');
  if (status === 'probing') return t('setup.protocolProbing');
  return status === 'idle' ? t('setup.protocolIdle') : status;
}
