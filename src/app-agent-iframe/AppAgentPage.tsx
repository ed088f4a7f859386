import { AgentSession, getTransport } from '@kivostrell/agent-sdk/client';
import { IconButton } from '@kivostrell/ui';
import { RotateCw, SquarePen, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { readAgentSettings } from '../../contracts/manifest/app-agent.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { useT } from '../store/translate.ts';
import { ChatPanel } from './ChatPanel.tsx';
import { postToPanel, usePageInit } from './panel-link.ts';

export function AppAgentPage() {
  const t = useT();
  const init = usePageInit((state) => state.init);
  const { session, error } = useSession(init?.sessionId ?? null);
  const title = init && t('appAgent.title', { name: init.appName });
  return (
    <>
      <style>{accentRule(init?.manifest)}</style>
      <div className="flex h-12 shrink-0 items-center gap-0.5 border-b border-line pr-2 pl-3.5">
        {title && <h2 className="truncate text-sm font-medium">{title}</h2>}
        <IconButton
          icon={SquarePen}
          label={t('appAgent.newConversation')}
          className="ml-auto"
          disabled={!session}
          onClick={() => session?.restart()}
        />
        <IconButton
          icon={RotateCw}
          label={t('appAgent.reload')}
          onClick={() => location.reload()}
        />
        <IconButton
          icon={X}
          label={t('appAgent.collapse')}
          onClick={() => postToPanel({ type: 'close' })}
        />
      </div>
      {init && session ? (
        <ChatPanel key={session.id} session={session} init={init} />
      ) : (
        <p className="m-auto p-4 text-[13px] text-muted">
          {error ? t('appAgent.failed', { error }) : t('appAgent.starting')}
        </p>
      )}
    </>
  );
}

function useSession(sessionId: string | null) {
  const [state, setState] = useState<{ session?: AgentSession; error?: string }>({});
  useEffect(() => {
    if (!sessionId) return;
    const joining = Promise.try(() => AgentSession.join(getTransport(), sessionId));
    joining.then(
      (session) => setState({ session }),
      (error) => setState({ error: messageOf(error) }),
    );
    return () => void joining.then((session) => session.close()).catch(() => {});
  }, [sessionId]);
  return state;
}

/** An app may choose the accent. Text and surface colors stay the shell's, for their contrast. */
function accentRule(manifest: object | undefined): string {
  const accent = readAgentSettings(manifest).themeTokens['--kivostrell-accent'];
  const isColor = typeof accent === 'string' && /^(#|rgb\(|hsl\()[\w\s.,%/]+\)?$/.test(accent);
  return isColor && CSS.supports('color', accent) ? `:root { --kivo-accent: ${accent}; }` : '';
}
