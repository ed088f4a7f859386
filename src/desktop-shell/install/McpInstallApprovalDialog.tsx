import { Button, cx } from '@kivostrell/ui';
import { Globe, Lock } from 'lucide-react';
import {
  classifyRisk,
  type McpProviderLite,
  type McpToolDeclLite,
  toolsOf,
} from '../../../contracts/mcp-export/declaration-lite.ts';
import { useT } from '../../store/translate.ts';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import type { McpInstallApprovalRequest, Pending } from './install-dialogs.ts';
import { countTools, trustLabel } from './mcp-labels.ts';
import { Pill } from './Pill.tsx';

const risks = {
  high: { tone: 'danger', label: 'install.riskHigh' },
  medium: { tone: 'warn', label: 'install.riskMedium' },
  low: { tone: 'done', label: 'install.riskLow' },
} as const;

const kindTones = { read: 'done', write: 'danger', exec: 'warn' } as const;

export function McpInstallApprovalDialog(request: Pending<McpInstallApprovalRequest>) {
  const t = useT();
  const { appName, publisherName, publisherTrustLevel, manifestMcp, onComplete } = request;
  const risk = risks[classifyRisk(manifestMcp)];
  return (
    <UnaskedDialog
      open
      onClose={() => onComplete(false)}
      className="w-120"
      title={
        <span className="flex items-center justify-between gap-3">
          {t('install.mcpTitle')}
          <Pill tone={risk.tone}>{t(risk.label)}</Pill>
        </span>
      }
      description={
        <>
          <b className="mr-2 text-primary">{appName}</b>
          {t(trustLabel(publisherTrustLevel) ?? 'install.unknownPublisher')}
          {publisherName && ` · ${publisherName}`}
        </>
      }
      actions={
        <>
          <Button onClick={() => onComplete(false)}>{t('install.denyInstall')}</Button>
          <Button tone="primary" onClick={() => onComplete(true)}>
            {t('install.approveInstall')}
          </Button>
        </>
      }
    >
      <McpOffer appName={appName} manifestMcp={manifestMcp} />
    </UnaskedDialog>
  );
}

/** What the agent and other programs will be able to do with the app. */
export function McpOffer({
  appName,
  manifestMcp,
}: Pick<McpInstallApprovalRequest, 'appName' | 'manifestMcp'>) {
  const t = useT();
  const { internalProvides = [], publicProvides = [] } = manifestMcp;
  const publicTools = countTools(publicProvides, t);
  const publicPart = publicTools.count > 0 ? t('install.mcpPublicPart', publicTools) : '';
  const tools = toolsOf([...internalProvides, ...publicProvides]);
  const onlyReads = tools.every(({ kind = 'read' }) => kind === 'read');
  return (
    <div className="flex flex-col gap-3 wrap-anywhere">
      <p className="text-primary">
        {t(onlyReads ? 'install.mcpReads' : 'install.mcpChanges', { name: appName })}{' '}
        {publicTools.count > 0 && t('install.mcpPlainPublic')}
      </p>
      <p>{t('install.mcpSummary', { ...countTools(internalProvides, t), publicPart })}</p>
      {[...internalProvides, ...publicProvides].map((provider) => (
        <ProviderBlock key={`${provider.expose_to}:${provider.name}`} provider={provider} />
      ))}
      {publicTools.count > 0 && (
        <p className="rounded-lg border border-warn bg-warn/5 p-3 text-xs text-warn-text">
          {t('install.publicWarning')}
        </p>
      )}
    </div>
  );
}

function ProviderBlock({ provider }: { provider: McpProviderLite }) {
  const t = useT();
  const { name, expose_since, signature } = provider;
  const isPublic = provider.expose_to === 'public';
  const tools = toolsOf([provider]);
  return (
    <section
      className={cx(
        'flex flex-col gap-2 rounded-lg border p-3 text-xs',
        isPublic ? 'border-warn' : 'border-line',
      )}
    >
      <h3
        className={cx(
          'flex items-center gap-1.5 font-medium',
          isPublic ? 'text-warn-text' : 'text-muted',
        )}
      >
        {isPublic ? <Globe className="size-3.5" /> : <Lock className="size-3.5" />}
        {t(isPublic ? 'install.publicProvider' : 'install.internalProvider', { name })}
        {expose_since && (
          <span className="font-normal text-muted">
            {t('install.since', { date: expose_since })}
          </span>
        )}
      </h3>
      {signature && (
        <p className="font-mono text-muted">
          sig: {signature.algorithm} · {signature.pubkey_id.slice(0, 16)}...
        </p>
      )}
      {tools.map((tool) => (
        <ToolRow key={tool.name} tool={tool} />
      ))}
      {tools.length === 0 && <p className="text-muted">{t('install.noTools')}</p>}
    </section>
  );
}

function ToolRow({ tool }: { tool: McpToolDeclLite }) {
  const t = useT();
  const { name, description, kind = 'read', deprecated } = tool;
  return (
    <div className={cx('flex items-baseline gap-2', deprecated && 'opacity-50')}>
      <Pill tone={kindTones[kind]}>{kind.toUpperCase()}</Pill>
      <p>
        <code className="mr-2">{name}</code>
        <span className="text-muted">
          {description} {deprecated && t('install.deprecated')}
        </span>
      </p>
    </div>
  );
}
