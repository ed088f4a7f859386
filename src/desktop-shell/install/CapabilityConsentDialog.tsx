import { Button, Checkbox, cx } from '@kivostrell/ui';
import { useState } from 'react';
import type { ResolvedCap } from '../../../contracts/capabilities/registry.ts';
import { useT } from '../../store/translate.ts';
import type {
  CapabilityConsentRequest,
  CapabilityConsentResult,
} from '../../store/ui/gate-slice.ts';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import { McpOffer } from './McpInstallApprovalDialog.tsx';
import { Pill } from './Pill.tsx';

interface Props {
  request: CapabilityConsentRequest;
  onAnswer(result: CapabilityConsentResult): void;
}

const sourceLabels = {
  'file-import': 'install.sourceFile',
  marketplace: 'install.sourceMarketplace',
  'ai-generated': 'install.sourceAi',
  preset: 'install.sourcePreset',
  unknown: 'install.sourceUnknown',
} as const;

/** Each sensitive capability needs a tick of its own; the others are only listed. */
export function CapabilityConsentDialog({ request, onAnswer }: Props) {
  const t = useT();
  const [ticked, setTicked] = useState<readonly string[]>([]);
  // A manifest may declare a capability twice.
  const declared = [...new Map(request.capabilities.map((one) => [one.id, one])).values()];
  const sensitive = declared.filter((one) => one.preventBatchGrant);
  const others = declared.filter((one) => !one.preventBatchGrant);
  const added = declared.filter(({ id }) => request.added?.includes(id));
  const grants = sensitive.map(({ id }) => id);
  const cancel = () => onAnswer({ approved: false, grants: [] });
  return (
    <UnaskedDialog
      open
      onClose={cancel}
      className="w-135"
      title={
        <span className="flex items-center justify-between gap-3">
          {t('install.consentTitle')}
          {sensitive.length > 0 && (
            <Pill tone="warn">{t('install.sensitiveCount', { count: sensitive.length })}</Pill>
          )}
        </span>
      }
      description={
        <>
          <b className="text-primary">{request.appName}</b> v{request.appVersion} ·{' '}
          {t(sourceLabels[request.source])}
        </>
      }
      actions={
        <>
          <Button onClick={cancel}>{t('install.cancel')}</Button>
          <Button
            tone="primary"
            disabled={!grants.every((id) => ticked.includes(id))}
            onClick={() => onAnswer({ approved: true, grants })}
          >
            {t('install.continueInstall')}
          </Button>
        </>
      }
    >
      <section className="mb-4 text-primary">
        <p>
          {t(request.added ? 'install.consentAdded' : 'install.consentPlain', {
            name: request.appName,
          })}
        </p>
        <ul className="mt-1 list-disc pl-5">
          {[
            ...new Set((request.added ? added : declared).map(({ description }) => description)),
          ].map((description) => description && <li key={description}>{description}</li>)}
        </ul>
      </section>
      <p>{t('install.consentIntro')}</p>
      <SensitiveCapabilities capabilities={sensitive} ticked={ticked} onChange={setTicked} />
      {others.length > 0 && <OtherDeclarations capabilities={others} />}
      {request.mcp && (
        <div className="mt-4 border-t border-line pt-4">
          <McpOffer appName={request.appName} manifestMcp={request.mcp} />
        </div>
      )}
    </UnaskedDialog>
  );
}

export function SensitiveCapabilities(props: {
  capabilities: readonly ResolvedCap[];
  ticked: readonly string[];
  onChange(ticked: readonly string[]): void;
}) {
  const t = useT();
  const { capabilities, ticked, onChange } = props;
  if (capabilities.length === 0) return null;
  return (
    <section className="mt-4 flex flex-col gap-2">
      <h3 className="text-xs font-medium text-warn-text uppercase">
        {t('install.consentRequired')}
      </h3>
      {capabilities.map((capability) => (
        <SensitiveCapRow
          key={capability.id}
          capability={capability}
          isTicked={ticked.includes(capability.id)}
          onChange={(isTicked) =>
            onChange(
              isTicked ? [...ticked, capability.id] : ticked.filter((id) => id !== capability.id),
            )
          }
        />
      ))}
    </section>
  );
}

function SensitiveCapRow(props: {
  capability: ResolvedCap;
  isTicked: boolean;
  onChange(isTicked: boolean): void;
}) {
  const t = useT();
  const { id, confirmRationale, tier, auditRequired, knownByEngine } = props.capability;
  const facts = [
    `tier:${tier}`,
    auditRequired && t('install.auditRequired'),
    !knownByEngine && t('install.unknownToEngine'),
  ];
  return (
    <Checkbox
      checked={props.isTicked}
      onCheckedChange={props.onChange}
      className={cx(
        'items-start gap-3 rounded-lg border p-3',
        props.isTicked ? 'border-accent bg-accent/5' : 'border-warn bg-warn/5',
      )}
    >
      <span className="-mt-0.5 flex min-w-0 flex-col gap-1">
        <b className="font-mono">{id}</b>
        <span>{confirmRationale}</span>
        <span className="font-mono text-xs text-muted">{facts.filter(Boolean).join(' · ')}</span>
      </span>
    </Checkbox>
  );
}

function OtherDeclarations({ capabilities }: { capabilities: ResolvedCap[] }) {
  const t = useT();
  return (
    <section className="mt-4">
      <h3 className="mb-2 text-xs font-medium text-muted">{t('install.otherDeclarations')}</h3>
      <ul className="divide-y divide-line rounded-lg border border-line">
        {capabilities.map(({ id, description, knownByEngine }) => (
          <li key={id} className="flex items-baseline gap-3 px-3 py-2 text-xs">
            <code className="wrap-anywhere">{id}</code>
            <span className="flex-1 text-muted">{description}</span>
            {!knownByEngine && <Pill tone="warn">{t('install.unknownCapability')}</Pill>}
          </li>
        ))}
      </ul>
    </section>
  );
}
