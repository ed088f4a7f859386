import { Button, cx, Spinner } from '@kivostrell/ui';
import { ClipboardCheck, MessageCircleQuestion, Square, TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { previewUrl } from '../../../../contracts/authoring/preview-address.ts';
import { setBeingCreated } from '../../../store/authoring/creations.ts';
import { hasDraftStarted } from '../../../store/authoring/draft-progress.ts';
import { hasOpenQuestion } from '../../../store/authoring/transcript-snapshots.ts';
import { useT } from '../../../store/translate.ts';
import { PaneMessage } from '../../PaneMessage.tsx';
import { AuthoringChat } from '../AuthoringChat.tsx';
import { ensureAuthoringServer, useAuthoringServer } from '../host/authoring-server.ts';
import { type ChatOutcome, PageHost } from '../host/page-host.ts';
import { beginCreation, endCreation } from './creation.ts';
import { DraftWelcome } from './DraftWelcome.tsx';

interface DraftProps {
  appId: string;
  isVisible: boolean;
}

/** The screen of an app that is being created: first its input, then chat and preview. */
export function DraftCreateView({ appId, isVisible }: DraftProps) {
  const [hasStarted, setHasStarted] = useState(() => hasDraftStarted(appId));
  // The server starts while the user types.
  useEffect(() => void ensureAuthoringServer(), []);
  if (hasStarted) return <DraftWorkspace appId={appId} isVisible={isVisible} />;
  const start = () => {
    // From here on, the screen stays mounted: the user may leave before the chat has loaded.
    setBeingCreated(appId, true);
    setHasStarted(true);
  };
  return <DraftWelcome appId={appId} onStart={start} />;
}

function DraftWorkspace({ appId, isVisible }: DraftProps) {
  const t = useT();
  const [outcome, setOutcome] = useState<ChatOutcome>();
  const [host] = useState(
    () =>
      new PageHost({
        appId,
        existingApp: false,
        onBusy: () => beginCreation(appId),
        onSettled(ended) {
          if (ended.kind !== 'answered') setOutcome(ended);
          void endCreation(appId, ended);
        },
      }),
  );
  const { status, isBusy, preview } = useStore(host.state);
  const server = useAuthoringServer((state) => state.server);
  const hasServerFailed = useAuthoringServer((state) => state.error !== undefined);
  const isWaiting = !hasServerFailed && (isBusy || status !== 'ready');
  return (
    <>
      <AuthoringChat host={host} />
      <div className="relative flex min-w-0 flex-1">
        {/* Out of sight, its page could still take the keyboard. */}
        {preview && server && isVisible ? (
          <Preview url={previewUrl(server, preview.appId)} version={preview} />
        ) : (
          <CreationState appId={appId} isWaiting={isWaiting} outcome={outcome} />
        )}
        {preview && (isBusy || outcome?.kind !== 'delivered') && <PreviewNote isBusy={isBusy} />}
        {isBusy && !preview && (
          <Button
            icon={Square}
            title={t('authoring.stopTooltip')}
            onClick={() => host.abort()}
            className="absolute top-3 right-3"
          >
            {t('authoring.stop')}
          </Button>
        )}
      </div>
    </>
  );
}

/** The preview has an origin of its own, so `allow-same-origin` gives it nothing of the chat's. */
function Preview({ url, version }: { url: string; version: object }) {
  const frame = useRef<HTMLIFrameElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version loads the page again
  useEffect(() => frame.current?.setAttribute('src', url), [url, version]);
  return (
    <iframe
      ref={frame}
      title="SDK app preview"
      sandbox="allow-scripts allow-same-origin allow-forms"
      className="min-w-0 flex-1 bg-[white]"
    />
  );
}

/** The preview looks finished, but has no data, and the run may still change it or have failed. */
function PreviewNote({ isBusy }: { isBusy: boolean }) {
  const t = useT();
  const Icon = isBusy ? Spinner : TriangleAlert;
  return (
    <div
      className={cx(
        'absolute inset-x-0 top-0 flex items-start justify-center p-6',
        isBusy ? 'bottom-0 bg-backdrop' : 'pointer-events-none',
      )}
    >
      <p
        role="status"
        className="flex items-center gap-2 rounded-full border border-line bg-card px-4 py-2 text-sm shadow-lg"
      >
        <Icon className="size-4 text-accent" />
        {t(isBusy ? 'authoring.stillTested' : 'authoring.unfinished')}
      </p>
    </div>
  );
}

interface CreationStateProps {
  appId: string;
  isWaiting: boolean;
  /** Of the runs since this screen opened. */
  outcome?: ChatOutcome;
}

function CreationState({ appId, isWaiting, outcome }: CreationStateProps) {
  const t = useT();
  type State = 'awaitingPreview' | 'awaitingPlan' | 'awaitingAnswer' | 'unfinished';
  const textsOf = (name: State) => ({
    title: t(`authoring.${name}`),
    description: t(`authoring.${name}Hint`),
  });
  if (isWaiting || outcome?.kind === 'delivered') {
    const tile = <Spinner className="size-7 text-accent" />;
    return <PaneMessage tile={tile} {...textsOf('awaitingPreview')} />;
  }
  if (outcome?.kind === 'plan-waiting') {
    return <PaneMessage icon={ClipboardCheck} {...textsOf('awaitingPlan')} />;
  }
  if (outcome?.kind !== 'failed' && hasOpenQuestion(appId)) {
    return <PaneMessage icon={MessageCircleQuestion} {...textsOf('awaitingAnswer')} />;
  }
  return (
    <PaneMessage icon={TriangleAlert} {...textsOf('unfinished')}>
      {outcome?.kind === 'failed' && (
        <p role="alert" className="rounded-lg border border-line p-3 text-xs text-danger-text">
          {outcome.message}
        </p>
      )}
    </PaneMessage>
  );
}
