import { Button, Dialog, IconButton, Switch } from '@kivostrell/ui';
import { RotateCcw, ShieldCheck } from 'lucide-react';
import { useRef } from 'react';
import { quotable } from '../../../contracts/authoring/request-text.ts';
import { type ResolvedCap, resolveCapability } from '../../../contracts/capabilities/registry.ts';
import type { AppApproval } from '../../../contracts/ipc/app-permissions.ts';
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { t as translate, useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../app-icon/AppIcon.tsx';
import { requestAppChange } from '../main-panel/request-app-change.ts';
import { APP_AGENT_CHAT_PERMISSION, type PermissionRow, titleOf } from './permission-rules.ts';
import { usePermissions } from './use-permissions.ts';

export function AppPermissionDrawer() {
  const appId = useUIStore((state) => state.permissionDrawerAppId);
  const app = useAppStore((state) => (appId ? state.getApp(appId) : undefined));
  return app ? <Drawer key={appId} app={app} /> : null;
}

function Drawer({ app }: { app: KivoAppEntry }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const scopeBar = useRef<HTMLDivElement>(null);
  const { closePermissionDrawer } = useUIStore.getState();
  const { rows, approvals, error, setGrant, withdraw } = usePermissions(app.package.manifest);
  const toggle = async ({ capability, isGranted }: PermissionRow) => {
    const isStored = await setGrant(capability, !isGranted);
    // The agent's panel opens beside the app, where the drawer would hide it.
    if (isStored && !isGranted && capability === APP_AGENT_CHAT_PERMISSION) closePermissionDrawer();
  };
  return (
    <Dialog
      open
      position="right"
      className="w-90 max-w-[calc(100vw-36px)]"
      closeLabel={t('shell.close')}
      onClose={closePermissionDrawer}
      // Not the first button: a stray Enter would reset the user's decisions.
      initialFocus={scopeBar}
      title={
        <span className="flex items-center gap-3">
          <AppIcon {...iconOf(app)} size={34} />
          <span className="min-w-0">
            <span className="block truncate leading-tight">{appNameOf(app, locale)}</span>
            <span className="block text-xs font-normal text-muted">
              {t('appPermissions.title')}
            </span>
          </span>
        </span>
      }
    >
      <div
        ref={scopeBar}
        tabIndex={-1}
        className="flex items-center gap-2 border-b border-line pb-2 text-xs text-muted outline-none"
      >
        <ShieldCheck />
        <span className="flex-1">{t('appPermissions.scope')}</span>
        <IconButton icon={RotateCcw} label={t('appPermissions.reset')} onClick={() => withdraw()} />
      </div>
      {error && (
        <p role="alert" className="py-3 text-danger-text wrap-anywhere">
          {error}
        </p>
      )}
      {!rows && !error && <p className="py-3 text-muted">{t('appPermissions.loading')}</p>}
      {rows?.length === 0 && <p className="py-3 text-muted">{t('appPermissions.none')}</p>}
      <ul className="divide-y divide-line">
        {rows?.map((row) => (
          <li key={row.capability} className="py-3">
            <PermissionSwitch
              row={row}
              label={titleOf(row.capability, locale)}
              details={resolveCapability(row.capability, locale)}
              onToggle={() => toggle(row)}
            />
            {row.origin === 'noAgent' && (
              <Button size="sm" className="mt-2 max-w-full" onClick={() => startAgentBackfill(app)}>
                {t('appPermissions.backfill')}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {approvals.length > 0 && (
        <section className="mt-3 border-t border-line pt-3">
          <h3 className="font-medium">{t('appPermissions.allowed')}</h3>
          <ul className="divide-y divide-line">
            {approvals.map((approval) => (
              <li key={approval.id} className="flex items-center gap-3 py-2">
                <span className="min-w-0 flex-1 wrap-anywhere">{describeApproval(approval)}</span>
                <Button size="sm" onClick={() => withdraw(approval.id)}>
                  {t('appPermissions.withdraw')}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
    </Dialog>
  );
}

function describeApproval({ kind, subject, appId, callerAppId }: AppApproval): string {
  const { locale } = useUIStore.getState();
  const nameOf = (id = '') => {
    const app = useAppStore.getState().getApp(id);
    return app ? appNameOf(app, locale) : id;
  };
  return translate(`appPermissions.${kind}`, {
    subject: subject ?? translate('appPermissions.readingTools'),
    app: nameOf(appId),
    caller: nameOf(callerAppId),
  });
}

function PermissionSwitch(props: {
  row: PermissionRow;
  label: string;
  details: ResolvedCap;
  onToggle(): void;
}) {
  const { row, details } = props;
  const { isGranted, tier, origin } = row;
  const t = useT();
  const action = isGranted ? 'disable' : 'enable';
  return (
    <div className="flex items-center gap-3">
      <div className="min-w-0 flex-1">
        <p className="font-medium wrap-anywhere">{props.label}</p>
        {details.knownByEngine && <p>{details.description}</p>}
        <p className="text-xs text-muted">
          {t(`appPermissions.${tier}`)} · {t(`appPermissions.${origin}`)}
        </p>
      </div>
      <Switch
        aria-label={props.label}
        title={t(`appPermissions.${origin === 'noAgent' ? 'noAgentTooltip' : action}`)}
        checked={isGranted}
        disabled={origin === 'noAgent'}
        onCheckedChange={props.onToggle}
      />
    </div>
  );
}

/** Asks the agent to add the declarations that an in-app agent needs. */
function startAgentBackfill(app: KivoAppEntry): void {
  const { locale, closePermissionDrawer } = useUIStore.getState();
  const appId = appIdOf(app);
  const { description: texts } = app.package.manifest;
  const description = quotable(resolveLocalizedString(texts, toEngineLocale(locale)), 500);
  const name = quotable(appNameOf(app, locale));
  const prompt = [
    translate('appPermissions.backfillPrompt', { appId, name }),
    ...(description ? [translate('appPermissions.backfillDescription', { description })] : []),
  ].join('\n');
  closePermissionDrawer();
  requestAppChange(appId, prompt, { isBuildRequest: true, ownWords: '' });
  desktopAPI()
    ?.trackEvent?.('app_agent_backfill_requested', { appId, promptLength: prompt.length })
    .catch(() => {});
}
