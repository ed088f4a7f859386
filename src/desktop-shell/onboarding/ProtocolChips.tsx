// What each protocol's probe has found at a typed address. Any of them can be chosen, also against
// the probes, and tried at a path of its own.
import { type ProtocolKind, protocolKinds } from '@kivostrell/model-catalog/types';
import { useState } from 'react';
import type { SetupProbeStatus } from '../../model-config/probe-decisions.ts';
import {
  handleEndpointInput,
  handleProtocolOverride,
  type ProbeRow,
  runCustomEndpointProbe,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT } from '../../store/ui/ui-store.ts';
import { Icon, type IconName } from '../Icon.tsx';
import { endpointUrlForDisplay, protocolLabels } from './protocol-choices.ts';

export function ProtocolChips() {
  const t = useT();
  const { takesOwnPath } = useSetupView();
  const [showsPaths, setShowsPaths] = useState(false);
  return (
    <fieldset className="flex flex-col gap-1.5">
      <legend className="sr-only">{t.protocols}</legend>
      {protocolKinds.map((protocol) => (
        <ProtocolChip key={protocol} protocol={protocol} showsPath={takesOwnPath && showsPaths} />
      ))}
      {takesOwnPath && (
        <button
          type="button"
          aria-expanded={showsPaths}
          className="link-button self-start text-xs"
          onClick={() => setShowsPaths(!showsPaths)}
        >
          {t.ownPaths}
        </button>
      )}
    </fieldset>
  );
}

function ProtocolChip({ protocol, showsPath }: { protocol: ProtocolKind; showsPath: boolean }) {
  const t = useT();
  const row = useSetupForm((form) => form.probe[protocol]);
  const isProbing = row.status === 'probing';
  const isSelected = useSetupForm((form) => form.probe.selected === protocol) && !isProbing;
  const isHinted = useSetupForm((form) => form.hintedProtocol === protocol);
  const { icon, color } = looks[row.status];
  const outline = isSelected ? selectedOutline(row.status) : isHinted ? 'border-accent/40' : '';
  return (
    <>
      <button
        type="button"
        aria-pressed={isSelected}
        disabled={isProbing}
        title={row.evidence}
        onClick={() => handleProtocolOverride(protocol)}
        className={`flex cursor-pointer items-start gap-2.5 rounded-xl border px-3 py-2 text-left hover:enabled:bg-(--kivo-interactive-hover) disabled:cursor-default ${outline || 'border-line'}`}
      >
        <span className={`mt-0.5 flex size-4 items-center justify-center ${color}`}>
          {icon ? <Icon name={icon} /> : <Ring isProbing={isProbing} />}
        </span>
        <span className="min-w-0 flex-1">
          <span className={isSelected ? 'font-semibold' : ''}>{protocolLabels[protocol]}</span>{' '}
          <span className={`text-xs ${isSelected ? '' : color}`}>
            {isHinted && t.protocolHinted} {row.status === 'reachable-only' && t.endpointUp}{' '}
            {row.status === 'catalog' && '· catalog'}
          </span>
          <ChipAddress protocol={protocol} row={row} />
        </span>
      </button>
      {showsPath && !isProbing && row.status !== 'catalog' && <OwnPath protocol={protocol} />}
    </>
  );
}

const looks: Record<SetupProbeStatus, { icon?: IconName; color: string }> = {
  idle: { color: 'text-muted' },
  probing: { color: 'text-accent-text' },
  catalog: { icon: 'check', color: 'text-accent-text' },
  ok: { icon: 'check', color: 'text-done-text' },
  'reachable-only': { icon: 'close', color: 'text-done-text' },
  fail: { icon: 'close', color: 'text-muted' },
};

const selectedOutline = (status: SetupProbeStatus) =>
  status === 'ok' || status === 'reachable-only'
    ? 'border-done-text bg-done-text/12 '
    : 'border-accent bg-accent/12';

const Ring = ({ isProbing }: { isProbing: boolean }) => (
  <span
    className={`size-3 rounded-full border-[1.5px] border-current ${
      isProbing ? 'animate-[spin_0.8s_linear_infinite] border-t-transparent!' : ''
    }`}
  />
);

function ChipAddress({ protocol, row }: { protocol: ProtocolKind; row: ProbeRow }) {
  const address = endpointUrlForDisplay(protocol, row) ?? row.endpoint;
  if (!address) return null;
  const isTimed = row.status === 'ok' || row.status === 'reachable-only';
  return (
    <span className="block font-mono text-xs wrap-anywhere text-muted">
      {address}
      {isTimed && row.latencyMs !== undefined && ` · ${row.latencyMs}ms`}
    </span>
  );
}

function OwnPath({ protocol }: { protocol: ProtocolKind }) {
  const t = useT();
  const path = useSetupForm((form) => form.customEndpointInput[protocol]);
  const endpoint = useSetupForm((form) => form.probe[protocol].endpoint);
  const { defaultPathFor } = useSetupView();
  const probe = () => {
    if (path.trim()) void runCustomEndpointProbe(protocol, path);
  };
  return (
    <div className="mb-1 flex gap-2 pl-9">
      <input
        value={path}
        aria-label={t.ownPath.replace('%s', protocolLabels[protocol])}
        placeholder={endpoint || defaultPathFor(protocol)}
        spellCheck={false}
        onChange={(event) => handleEndpointInput(protocol, event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          probe();
        }}
        className="text-control py-1.5! font-mono text-xs"
      />
      <button
        type="button"
        disabled={!path.trim()}
        onClick={probe}
        className="quiet-button px-3! py-1! whitespace-nowrap"
      >
        {t.probe}
      </button>
    </div>
  );
}
