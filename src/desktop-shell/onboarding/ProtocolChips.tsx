// The probe result of each protocol at a custom base URL. Any protocol can be selected whatever its
// result, and probed at a custom path.
import { type ProtocolKind, protocolKinds } from '@kivostrell/model-catalog/types';
import { Button, cx, Input, Spinner } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { Check, Circle, X } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import type { SetupProbeStatus } from '../../model-config/probe-decisions.ts';
import {
  handleEndpointInput,
  handleProtocolOverride,
  type ProbeRow,
  runCustomEndpointProbe,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import { endpointUrlForDisplay, protocolLabels } from './protocol-choices.ts';

export function ProtocolChips() {
  const t = useT();
  const { allowsCustomPath, showsProtocolPicker } = useSetupView();
  const [showsPaths, setShowsPaths] = useState(false);
  // The line above names the protocol then, and offers the others.
  const isFound = useSetupForm(
    ({ probe }) => probe.selected !== 'unknown' && probe[probe.selected].status === 'ok',
  );
  const isFolded = isFound && showsProtocolPicker && !showsPaths;
  return (
    <fieldset className="flex flex-col gap-1.5">
      <legend className="sr-only">{t('setup.protocols')}</legend>
      {!isFolded &&
        protocolKinds.map((protocol) => (
          <ProtocolChip
            key={protocol}
            protocol={protocol}
            showsPath={allowsCustomPath && showsPaths}
          />
        ))}
      {allowsCustomPath && (
        <Button
          tone="link"
          aria-expanded={showsPaths}
          className="self-start text-xs"
          onClick={() => setShowsPaths(!showsPaths)}
        >
          {t('setup.ownPaths')}
        </Button>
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
  const { icon: Icon, color } = looks[row.status];
  const outline = isSelected ? selectedOutline(row.status) : isHinted ? 'border-accent/40' : '';
  return (
    <>
      <Button
        tone="plain"
        aria-pressed={isSelected}
        // Probes start when the focus leaves the model's name, and must not take it from this button.
        aria-disabled={isProbing}
        title={row.evidence}
        onClick={() => isProbing || handleProtocolOverride(protocol)}
        className={cx(
          'flex items-start gap-2.5 rounded-xl border px-3 py-2 text-left not-aria-disabled:hover:bg-hover',
          outline || 'border-line',
        )}
      >
        <Icon className={cx('mt-0.5', color)} />
        <span className="min-w-0 flex-1">
          <span className={isSelected ? 'font-semibold' : ''}>{protocolLabels[protocol]}</span>{' '}
          <span className={`text-xs ${isSelected ? '' : color}`}>
            {isHinted && t('setup.protocolHinted')}{' '}
            {row.status === 'reachable-only' && t('setup.endpointUp')}{' '}
            {row.status === 'catalog' && t('setup.protocolFromCatalog')}
          </span>
          <ChipAddress protocol={protocol} row={row} />
        </span>
      </Button>
      {showsPath && !isProbing && row.status !== 'catalog' && <CustomPath protocol={protocol} />}
    </>
  );
}

const looks: Record<
  SetupProbeStatus,
  { icon: ComponentType<{ className: string }>; color: string }
> = {
  idle: { icon: Circle, color: 'text-muted' },
  probing: { icon: Spinner, color: 'text-accent-text' },
  catalog: { icon: Check, color: 'text-accent-text' },
  ok: { icon: Check, color: 'text-done-text' },
  'reachable-only': { icon: X, color: 'text-done-text' },
  fail: { icon: X, color: 'text-muted' },
};

const selectedOutline = (status: SetupProbeStatus) =>
  status === 'ok' || status === 'reachable-only'
    ? 'border-done-text bg-done-text/12'
    : 'border-accent bg-accent/12';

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

function CustomPath({ protocol }: { protocol: ProtocolKind }) {
  const t = useT();
  const path = useSetupForm((form) => form.customEndpointInput[protocol]);
  const endpoint = useSetupForm((form) => form.probe[protocol].endpoint);
  const { defaultPathFor } = useSetupView();
  const probe = () => {
    if (path.trim()) void runCustomEndpointProbe(protocol, path);
  };
  return (
    <div className="mb-1 flex gap-2 pl-9">
      <Input
        size="sm"
        value={path}
        aria-label={t('setup.ownPath', { protocol: protocolLabels[protocol] })}
        placeholder={endpoint || defaultPathFor(protocol)}
        spellCheck={false}
        onChange={(event) => handleEndpointInput(protocol, event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return;
          event.preventDefault();
          probe();
        }}
        className="font-mono text-xs"
      />
      <Button disabled={!path.trim()} onClick={probe}>
        {t('setup.probe')}
      </Button>
    </div>
  );
}
