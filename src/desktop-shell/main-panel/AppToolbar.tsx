import { Button, IconButton } from '@kivostrell/ui';
import { GitBranch, Info, MousePointerClick, ShieldCheck, X } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { appViewAPI, injectScript } from '../../hooks/app-view-api.ts';
import { buildAboutCardJS, CLOSE_ABOUT_CARD_JS } from '../../page-scripts/about-card.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppUpdateProgress } from '../../store/apps/update-progress.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { editChatAgentId } from '../../store/chat/message.ts';
import { t as translate, useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../app-icon/AppIcon.tsx';
import { normalizeColor } from '../app-icon/icon-color.ts';
import { readAppInfo } from '../app-info/app-info.ts';
import { KivoAppInfoPanel } from '../app-info/KivoAppInfoPanel.tsx';

interface AppToolbarProps {
  app: KivoAppEntry;
  /** The shell covers the app's page, so a card in that page could be neither read nor closed. */
  isPageCovered?: boolean;
  onClose(): void;
  /** The buttons of side panels and modes; they stand before those that every app has. */
  children: ReactNode;
}

export function AppToolbar({ app, isPageCovered, onClose, children }: AppToolbarProps) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [showsDetails, setShowsDetails] = useState(false);
  const heading = useRef<HTMLHeadingElement>(null);
  const { openPermissionDrawer } = useUIStore.getState();
  const toggleCard = () => toggleAboutCard(app, toImageUrl(heading.current?.querySelector('svg')));
  return (
    <div className="@container flex h-11 shrink-0 items-center gap-0.5 border-b border-line bg-panel px-2">
      <h1 ref={heading} className="mr-auto flex min-w-0">
        <Button
          tone="quiet"
          title={t('appPanel.details')}
          aria-haspopup="dialog"
          className="min-h-7.5 min-w-0 shrink gap-2 rounded-lg px-2 font-medium text-primary"
          onClick={() => setShowsDetails(true)}
        >
          <AppIcon {...iconOf(app)} size={20} />
          <span className="truncate">{appNameOf(app, locale)}</span>
        </Button>
      </h1>
      <UpdateProgress appId={appIdOf(app)} />
      {children}
      <IconButton
        icon={ShieldCheck}
        label={t('appPanel.permissions')}
        onClick={() => openPermissionDrawer(appIdOf(app))}
      />
      <IconButton
        icon={Info}
        label={t('appPanel.about')}
        onClick={async () => {
          const isHidden = isPageCovered || (await isInAppWindow(appIdOf(app)));
          if (isHidden) setShowsDetails(true);
          else toggleCard();
        }}
        // The card is in the app's page, which gets no keys while this button has the focus.
        onKeyDown={({ key }) => key === 'Escape' && injectScript(appIdOf(app), CLOSE_ABOUT_CARD_JS)}
      />
      <IconButton icon={X} label={t('appPanel.closeApp')} onClick={onClose} />
      {showsDetails && <KivoAppInfoPanel app={app} onClose={() => setShowsDetails(false)} />}
    </div>
  );
}

async function isInAppWindow(appId: string): Promise<boolean> {
  const state = await appViewAPI.getSurfaceState(appId).catch(() => null);
  return state?.location.kind === 'app-window-tab';
}

function UpdateProgress({ appId }: { appId: string }) {
  const t = useT();
  const progress = useAppUpdateProgress((updates) => updates[appId]);
  if (!progress) return null;
  const { percent } = progress;
  return (
    <p role="status" className="truncate px-2 text-[13px] text-muted">
      {percent === undefined ? t('appPanel.updating') : t('appPanel.updatingPercent', { percent })}
    </p>
  );
}

const EDIT_LABELS = {
  closed: 'appPanel.edit',
  shown: 'appPanel.collapseEditor',
  collapsed: 'appPanel.showEditor',
} as const;

export function EditButton(props: {
  appId: string;
  state: keyof typeof EDIT_LABELS;
  onClick(): void;
}) {
  const t = useT();
  const isUnread = useChatStore((state) => state.unreadByAgent[editChatAgentId(props.appId)]);
  const label = t(EDIT_LABELS[props.state]);
  return (
    <Button
      tone="quiet"
      icon={GitBranch}
      title={label}
      aria-expanded={props.state === 'shown'}
      data-edits={props.appId}
      className="relative min-h-7.5 rounded-lg px-1.75 text-[13px] aria-expanded:bg-hover aria-expanded:text-primary @md:px-2.5"
      onClick={(event) => {
        // The chat takes the keyboard once it has loaded, unless a control still has it.
        if (props.state !== 'shown') event.currentTarget.blur();
        props.onClick();
      }}
    >
      <span className="@max-md:sr-only">{label}</span>
      {isUnread && (
        <span
          role="img"
          aria-label={t('appPanel.unread')}
          className="absolute top-0.5 right-0.5 size-1.75 rounded-full bg-danger ring-2 ring-panel"
        />
      )}
    </Button>
  );
}

export function PickElementButton({ isPicking, onClick }: { isPicking: boolean; onClick(): void }) {
  const t = useT();
  return (
    <IconButton
      icon={MousePointerClick}
      label={t('appPanel.pickElement')}
      aria-pressed={isPicking}
      className="aria-pressed:bg-accent/15 aria-pressed:text-accent-text"
      onClick={onClick}
    />
  );
}

/** The sanitized icon as it is shown. As an image it is inert in the app's page. */
function toImageUrl(icon: SVGElement | null | undefined): string | undefined {
  if (!icon) return undefined;
  const markup = new XMLSerializer().serializeToString(icon);
  return `data:image/svg+xml,${encodeURIComponent(markup)}`;
}

function toggleAboutCard(app: KivoAppEntry, iconUrl: string | undefined): void {
  const { locale, theme } = useUIStore.getState();
  const script = buildAboutCardJS({
    ...readAppInfo(app, locale),
    color: normalizeColor(iconOf(app).color),
    iconUrl,
    highlightsText: translate('appInfo.highlights'),
    closeText: translate('shell.close'),
    colors: { background: theme.bgRaised, text: theme.txtPrimary, mutedText: theme.txtSecondary },
  });
  injectScript(appIdOf(app), script);
}
