import { Button, cx } from '@kivostrell/ui';
import { Globe } from 'lucide-react';
import { type McpProviderLite, toolsOf } from '../../../contracts/mcp-export/declaration-lite.ts';
import { useT } from '../../store/translate.ts';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import type { Pending, PublicExposeAuditRequest } from './install-dialogs.ts';
import { countTools, trustLabel } from './mcp-labels.ts';
import { CodeChip } from './Pill.tsx';

export function PublicExposeAuditDialog(request: Pending<PublicExposeAuditRequest>) {
  const t = useT();
  const { publisherName, publisherTrustLevel, providers, onComplete } = request;
  return (
    <UnaskedDialog
      open
      onClose={() => onComplete(false)}
      className="w-115 border-2 border-warn"
      title={
        <span className="flex items-center gap-2">
          <Globe /> {t('install.exposeTitle')}
        </span>
      }
      description={<Explanation {...request} />}
      actions={
        <>
          <Button className="border-danger text-danger-text" onClick={() => onComplete(false)}>
            {t('install.denyExposure')}
          </Button>
          <Button tone="primary" onClick={() => onComplete(true)}>
            {t('install.approveExposure')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3 text-xs wrap-anywhere">
        <p
          className={cx(
            'rounded-lg border p-3',
            publisherTrustLevel === 'verified' ? 'border-done bg-done/5' : 'border-warn bg-warn/5',
          )}
        >
          {t('install.publisher')}: <b>{publisherName || t('install.unspecified')}</b> ·{' '}
          {t(trustLabel(publisherTrustLevel) ?? 'install.unknownTrust')}
        </p>
        {providers.map((provider) => (
          <ProviderBlock key={provider.name} provider={provider} />
        ))}
        <p className="text-muted italic">{t('install.exposeSummary', countTools(providers, t))}</p>
      </div>
    </UnaskedDialog>
  );
}

function Explanation({ appName, externalClientHint }: PublicExposeAuditRequest) {
  const t = useT();
  // The placeholders pass through the translation, to be replaced by markup here.
  const [app, client] = ['{app}', '{client}'];
  const text = t('install.exposeOnConnection', { app, client });
  return text.split(/(\{\w+\})/).map((part) => {
    if (part === app) return <b key={part}>{appName}</b>;
    if (part !== client) return part;
    return <code key={part}>{externalClientHint || t('install.unidentified')}</code>;
  });
}

function ProviderBlock({ provider }: { provider: McpProviderLite }) {
  const t = useT();
  const { name, expose_since, signature } = provider;
  const tools = toolsOf([provider]);
  return (
    <section className="flex flex-col gap-2 rounded-lg border border-line p-3">
      <h3 className="font-mono font-medium">{name}</h3>
      <p className="text-muted">
        {t('install.exposedSince')}: <code>{expose_since ?? t('install.unspecified')}</code>
        {signature && ` · sig: ${signature.algorithm}/${signature.pubkey_id.slice(0, 12)}...`}
      </p>
      <div className="flex flex-wrap gap-1">
        {tools.map((tool) => (
          <CodeChip key={tool.name}>{tool.name}</CodeChip>
        ))}
        {tools.length === 0 && <span className="text-muted">{t('install.noTools')}</span>}
      </div>
    </section>
  );
}
