import { Spinner } from '@kivostrell/ui';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { chatPageUrl } from '../../../../contracts/authoring/page-messages.ts';
import type { ServerAccess } from '../../../../contracts/authoring/server-routes.ts';
import { appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useT } from '../../../store/translate.ts';
import { usePreferences } from '../../../store/ui/show-preferences.ts';
import type { CreateRunnerConfig } from '../runner/create-cli-routing.ts';
import type { PageHost } from './page-host.ts';

interface SdkIframeChatProps {
  host: PageHost;
  /** Mount it anew when this changes. */
  server: ServerAccess;
  runner: CreateRunnerConfig;
}

/** Frames the authoring chat page. */
export function SdkIframeChat({ host, server, runner }: SdkIframeChatProps) {
  const t = useT();
  const frame = useRef<HTMLIFrameElement>(null);
  const preferences = usePreferences();
  const app = useAppStore((state) => state.getApp(host.appId));
  const appName = app && appNameOf(app, preferences.locale);
  const status = useStore(host.state, (state) => state.status);
  // Later changes go by message; a new address would reload the page.
  const [address] = useState(() => chatPageUrl(server, preferences));

  useLayoutEffect(() => {
    const page = frame.current?.contentWindow;
    return page ? host.connect(page, new URL(address).origin) : undefined;
  }, [host, address]);
  useLayoutEffect(() => {
    const element = frame.current;
    // A frame that is removed with the focus leaves the window without it for a moment.
    return () => element?.blur();
  }, []);
  useEffect(
    () => host.configure({ ...runner, ...preferences, appName }),
    [host, runner, preferences, appName],
  );

  return (
    <>
      <iframe
        ref={frame}
        src={address}
        title={t('authoring.chat')}
        data-chat-of={host.appId}
        // An inert frame could not take the keyboard at once.
        aria-hidden={status !== 'ready'}
        tabIndex={status === 'ready' ? undefined : -1}
        onLoad={() => host.greetPage()}
        className="min-h-0 w-full flex-1"
      />
      {status !== 'ready' && <ChatWaiting isReconnecting={status === 'reconnecting'} />}
    </>
  );
}

export function ChatWaiting({ isReconnecting = false }: { isReconnecting?: boolean }) {
  const t = useT();
  return (
    <div
      role="status"
      className="absolute inset-0 flex flex-col items-center justify-center gap-3 bg-panel p-6 text-center text-muted"
    >
      <Spinner className="size-5" />
      {t(isReconnecting ? 'authoring.reconnecting' : 'authoring.starting')}
    </div>
  );
}
