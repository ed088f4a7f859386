import { Button, cx } from '@kivostrell/ui';
import {
  Check,
  ClipboardList,
  Info,
  Link,
  type LucideIcon,
  Pin,
  Puzzle,
  Ruler,
  Search,
  TriangleAlert,
  Wrench,
} from 'lucide-react';
import { type ReactNode, type Ref, useState } from 'react';
import type { ResolvedCap } from '../../../contracts/capabilities/registry.ts';
import type { McpManifestLite } from '../../../contracts/mcp-export/declaration-lite.ts';
import { useT } from '../../store/translate.ts';
import { SensitiveCapabilities } from './CapabilityConsentDialog.tsx';
import type { InstallPreviewData } from './install-plan.ts';
import { McpOffer } from './McpInstallApprovalDialog.tsx';
import { CodeChip, Pill } from './Pill.tsx';

interface Props {
  appName: string;
  plan: InstallPreviewData;
  /** Each needs a tick of its own. */
  sensitive: readonly ResolvedCap[];
  mcp?: McpManifestLite | undefined;
  cancelButton: Ref<HTMLButtonElement>;
  onAnswer(isConfirmed: boolean): void;
}

const complexityTones = { simple: 'running', moderate: 'warn', complex: 'danger' } as const;

export function InstallPreviewCard(props: Props) {
  const { appName, plan, sensitive, mcp, cancelButton, onAnswer } = props;
  const t = useT();
  const [ticked, setTicked] = useState<readonly string[]>([]);
  const [showsDetails, setShowsDetails] = useState(false);
  const { component_list, assumptions, warnings = [] } = plan;
  return (
    <div
      className={cx(
        'flex flex-col gap-4',
        sensitive.length > 0 || mcp ? 'max-h-[70vh]' : 'max-h-105',
      )}
    >
      <div className="-m-1 flex min-h-0 flex-col gap-3 overflow-y-auto p-1 wrap-anywhere">
        <div className="flex items-center justify-between font-medium">
          <span className="flex items-center gap-1.5">
            <Search /> {t('install.previewTitle')}
          </span>
          <Pill tone={complexityTones[plan.complexity]}>{plan.complexity}</Pill>
        </div>
        <Section icon={Pin} label={t('install.previewGoal')}>
          {plan.dna.seed.goal}
        </Section>
        <SensitiveCapabilities capabilities={sensitive} ticked={ticked} onChange={setTicked} />
        {mcp && <McpOffer appName={appName} manifestMcp={mcp} />}
        {component_list.length > 0 && (
          <Section icon={Puzzle} label={t('install.previewComponents')}>
            <div className="flex flex-wrap gap-1">
              {component_list.map((name) => (
                <CodeChip key={name}>{name}</CodeChip>
              ))}
            </div>
          </Section>
        )}
        <Section icon={Ruler} label={t('install.previewLayout')}>
          {plan.layout_description}
        </Section>
        <ListSection icon={Info} label={t('install.previewAssumptions')} items={assumptions} />
        <ListSection
          icon={TriangleAlert}
          label={t('install.previewWarnings')}
          items={warnings}
          isWarning
        />
        <Button
          tone="link"
          className="shrink-0 self-start"
          aria-expanded={showsDetails}
          onClick={() => setShowsDetails(!showsDetails)}
        >
          {showsDetails ? '▾' : '▸'} {t('install.previewDetails')}
        </Button>
        {showsDetails && <Details plan={plan} />}
      </div>
      <div className="flex gap-2">
        <Button
          tone="primary"
          icon={Check}
          className="grow"
          disabled={!sensitive.every(({ id }) => ticked.includes(id))}
          onClick={() => onAnswer(true)}
        >
          {t('install.previewConfirm')}
        </Button>
        <Button ref={cancelButton} onClick={() => onAnswer(false)}>
          {t('install.previewCancel')}
        </Button>
      </div>
    </div>
  );
}

function Details({ plan }: { plan: InstallPreviewData }) {
  const t = useT();
  const { approach, binding_summary, dna } = plan;
  return (
    <>
      <Section icon={Wrench} label={t('install.previewApproach')}>
        {approach}
      </Section>
      {binding_summary && (
        <Section icon={Link} label={t('install.previewBindingSummary')}>
          <Parts label={t('install.previewStatic')} parts={binding_summary.static_parts} />
          <Parts label={t('install.previewDynamic')} parts={binding_summary.dynamic_parts} />
        </Section>
      )}
      <ListSection
        icon={ClipboardList}
        label={t('install.previewConstraints')}
        items={dna.seed.constraints}
      />
    </>
  );
}

function Parts({ label, parts }: { label: string; parts: string[] }) {
  if (parts.length === 0) return null;
  return (
    <p>
      <b>{label}</b> {parts.join(', ')}
    </p>
  );
}

interface SectionProps {
  icon: LucideIcon;
  label: string;
}

function Section({ icon: Icon, label, children }: SectionProps & { children: ReactNode }) {
  return (
    <section>
      <h3 className="mb-1 flex items-center gap-1.5 text-xs font-medium text-muted uppercase">
        <Icon className="size-3.5" /> {label}
      </h3>
      {children}
    </section>
  );
}

function ListSection(props: SectionProps & { items?: string[]; isWarning?: boolean }) {
  const { items = [], isWarning, ...section } = props;
  if (items.length === 0) return null;
  return (
    <Section {...section}>
      <ul className={cx('list-disc pl-5', isWarning && 'text-warn-text')}>
        {items.map((item) => (
          <li key={item}>{item}</li>
        ))}
      </ul>
    </Section>
  );
}
