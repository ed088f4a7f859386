import type { Endpoint, ProtocolKind } from '@kivostrell/model-catalog/types';
import type { SetupProbeStatus } from '../../model-config/probe-decisions.ts';
import type { ProtocolProbe } from '../../model-config/setup/index.ts';
import { useT } from '../../store/ui/ui-store.ts';
import type { Translations } from '../../texts/translations.ts';
import { ProtocolPopover } from './ProtocolPopover.tsx';
import { endpointUrlForDisplay, protocolChoices } from './protocol-choices.ts';

/** What is spoken at a typed address, with the results of the probes behind "Change". */
export function ConnectionProtocolPill(props: {
  probe: ProtocolProbe;
  catalogEndpoints?: readonly Endpoint[];
  onChange(protocol: ProtocolKind): void;
}) {
  const { probe, catalogEndpoints = [], onChange } = props;
  const t = useT();
  const { listed, shown } = protocolChoices(probe, catalogEndpoints);
  return (
    <ProtocolPopover
      title={t.currentProtocol}
      shown={shown}
      isGuess={probe.guessFallback}
      options={listed.map((protocol) => {
        const row = probe[protocol];
        const catalogEndpoint = catalogEndpoints.find((entry) => entry.protocol === protocol);
        return {
          id: protocol,
          name: protocol,
          isShown: protocol === shown,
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

function badgeText(status: SetupProbeStatus, t: Translations): string {
  if (status === 'reachable-only') return t.protocolReachable;
  if (status === 'probing') return t.protocolProbing;
  return status === 'idle' ? t.protocolIdle : status;
}
