// The shell's end of the channel to one app's authoring chat page.
import { notePasted } from '@kivostrell/ui/composer/pasted-texts';
import { createStore } from 'zustand';
import type {
  AuthoringPageMessage,
  EarlyText,
  PageInitConfig,
  PreparedPrompt,
  RunEndMessage,
  SdkIframeMessage,
  WithNonce,
} from '../../../../contracts/authoring/page-messages.ts';
import { bearerHeader } from '../../../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { pastedPartsOf } from '../../../../contracts/pasted-parts.ts';
import type { Preferences } from '../../../../contracts/preferences.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { listTranscriptAliases } from '../../../store/apps/transcript-links.ts';
import {
  clearSdkActiveRun,
  loadSdkActiveRun,
  saveSdkActiveRun,
} from '../../../store/authoring/active-run.ts';
import {
  consumeSdkAuthoringSession,
  markSdkCreateSessionDelivered,
  queueSdkAuthoringFollowup,
  SDK_CREATE_SESSION_EVENT,
} from '../../../store/authoring/create-session.ts';
import { saveUnsentText } from '../../../store/authoring/draft-inputs.ts';
import {
  loadSdkTranscriptSnapshot,
  saveSdkTranscriptSnapshot,
} from '../../../store/authoring/transcript-snapshots.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { t } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { CreateRunnerConfig } from '../runner/create-cli-routing.ts';
import { useAuthoringServer } from './authoring-server.ts';
import { pickFolder } from './pick-folder.ts';
import { ReadyWatch } from './ready-watch.ts';

type PageSettings = Pick<PageInitConfig, 'appName'> & Partial<Preferences> & CreateRunnerConfig;

/** How the chat's work ended. */
export type ChatOutcome =
  | { kind: 'delivered'; installedAppId: string }
  | { kind: 'failed'; message: string }
  /** The last run changed nothing, was stopped, or waits for the user. */
  | { kind: 'idle' | 'plan-waiting' }
  /** There was no run. */
  | { kind: 'answered' };

interface PageHostOptions {
  appId: string;
  /** Fixed for the host's life, because an edit must never be run as a creation. */
  existingApp: boolean;
  /** Runs before each run on an installed app, and may extend the prompt. Throws to refuse. */
  preparePrompt?(prompt: string): Promise<PreparedPrompt>;
  /** From here to `onSettled` the chat owes the user something, and must stay mounted. */
  onBusy?(): void;
  /** A run has changed the app. It is called once per run, before `onSettled`. */
  onDelivered?(): void;
  onSettled?(outcome: ChatOutcome): void;
}

interface PageHostState {
  status: 'starting' | 'ready' | 'reconnecting';
  isBusy: boolean;
  /** What stands in the page's message field. */
  unsentText: string;
  /** A new object each time that the run's files have changed. */
  preview: { appId: string } | undefined;
}

export class PageHost {
  readonly state = createStore<PageHostState>(() => ({
    status: 'starting',
    isBusy: false,
    unsentText: '',
    preview: undefined,
  }));
  readonly appId: string;
  readonly #options: PageHostOptions;
  readonly #nonce = crypto.randomUUID();
  readonly #sessionId = crypto.randomUUID();
  #page: { window: Window; origin: string } | undefined;
  #settings: PageSettings | undefined;
  #watch: ReadyWatch | undefined;
  #hasDiscarded = false;
  /** Of the runs since the chat became busy. */
  #outcome: ChatOutcome = { kind: 'answered' };

  constructor(options: PageHostOptions) {
    this.appId = options.appId;
    this.#options = options;
  }

  /** Talks to the page at this origin until the returned function is called. */
  connect(pageWindow: Window, origin: string): () => void {
    this.#page = { window: pageWindow, origin };
    const receive = ({ source, origin: from, data }: MessageEvent<WithNonce<SdkIframeMessage>>) => {
      if (source === pageWindow && from === origin && data?.nonce === this.#nonce) this.#take(data);
    };
    const sendWaitingPrompt = () => this.#sendWaitingPrompt();
    window.addEventListener('message', receive);
    window.addEventListener(SDK_CREATE_SESSION_EVENT, sendWaitingPrompt);
    const stopSelection = useChatStore.subscribe((now, before) => {
      if (now.selectedElements !== before.selectedElements) this.#sendSelection();
    });
    return () => {
      window.removeEventListener('message', receive);
      window.removeEventListener(SDK_CREATE_SESSION_EVENT, sendWaitingPrompt);
      stopSelection();
      if (!useAppStore.getState().getApp(this.appId)) this.#abandonDeletedApp();
      this.#losePage();
      this.#page = undefined;
      // The run has died with the server, which may never start again.
      if (!useAuthoringServer.getState().server) this.#settle();
    };
  }

  /** The frame has loaded a page, which knows nothing yet. */
  greetPage(): void {
    this.#losePage();
    this.state.setState({ unsentText: '' });
    this.#sendInit();
  }

  configure(settings: PageSettings): void {
    this.#settings = settings;
    if (this.state.getState().status === 'ready') this.#sendInit();
  }

  handOver(early: EarlyText): void {
    this.#post({ type: 'take_over', ...early, pastedTexts: pastedPartsOf(early.text) });
  }

  /** The message goes to the active run, or behind the prompts that still wait for the page. */
  send(prompt: string): void {
    const { status, isBusy } = this.state.getState();
    if (status === 'ready' && isBusy) {
      this.#post({ type: 'send', prompt, pastedTexts: pastedPartsOf(prompt) });
    } else queueSdkAuthoringFollowup(this.appId, prompt);
    // The user may open another app before this chat has loaded.
    if (this.#options.existingApp) this.#becomeBusy();
  }

  abort(): void {
    this.#post({ type: 'abort' });
    this.stopWaiting();
  }

  /** Nobody answers without a page, and the server may never come back. */
  stopWaiting(): void {
    if (this.state.getState().status !== 'ready') this.#settle();
  }

  /** A page that is still loading is told later. */
  reportDiscard(): void {
    if (this.state.getState().status === 'ready') this.#post({ type: 'changes_discarded' });
    else this.#hasDiscarded = true;
  }

  #losePage(): void {
    this.#stopWatching();
    if (this.state.getState().status === 'ready') this.state.setState({ status: 'reconnecting' });
  }

  #sendInit(): void {
    if (!this.#settings) return;
    const { appId, existingApp } = this.#options;
    const alias = listTranscriptAliases().findLast((one) => one.installedId === appId)?.draftId;
    // A page that is ready has the transcript and follows the run already.
    const isFresh = this.state.getState().status !== 'ready';
    const run = isFresh ? loadSdkActiveRun(appId) : undefined;
    const config: PageInitConfig = {
      ...this.#settings,
      appId,
      existingApp,
      readOnly: false,
      cliAuthoringMode: existingApp ? 'edit' : 'create',
      transcriptAliasFromAppId: alias,
      transcriptSnapshot: isFresh ? loadSdkTranscriptSnapshot(appId) : undefined,
      transcriptAliasSnapshot: isFresh && alias ? loadSdkTranscriptSnapshot(alias) : undefined,
      resumeRunId: run?.runId,
      resumeAfterSeq: run?.sseSeq,
    };
    this.#post({ type: 'init', sessionId: this.#sessionId, config });
  }

  #take(message: SdkIframeMessage): void {
    switch (message.type) {
      case 'ready':
        this.#becomeReady();
        break;
      case 'owed_work':
        if (message.work.length > 0) this.#becomeBusy();
        else this.#settle();
        break;
      case 'unsent_text':
        saveUnsentText(this.appId, message.text);
        useAppStore.getState().noteDraftUse(this.appId);
        this.state.setState({ unsentText: message.text });
        break;
      case 'pasted_text':
        notePasted(message.text);
        break;
      case 'run_started':
        this.#startRun(message.runId);
        break;
      case 'transcript_snapshot':
        storeSnapshot(message);
        break;
      case 'app_preview_ready':
        this.state.setState({ preview: { appId: message.appId } });
        this.#watch?.takePreview(message.appId);
        break;
      case 'create_branch_promote_completed':
        if (this.#isCurrentRun(message.runId)) this.#watch?.reportReady(message.appId);
        break;
      case 'plan_waiting':
        this.#stopWatching();
        this.#note({ kind: 'plan-waiting' });
        break;
      case 'done':
      case 'chat_done':
      case 'aborted':
      case 'error':
        this.#endRun(message);
        break;
      case 'prepare_prompt':
        void this.#preparePrompt(message);
        break;
      case 'pick-directory':
        void pickFolder().then((result) =>
          this.#post({ type: 'pick-directory-result', requestId: message.requestId, result }),
        );
        break;
      case 'runtime_mode_request':
        this.#post({
          type: message.mode === 'sdk' ? 'set_runtime_mode' : 'runtime_mode_denied',
          mode: 'sdk',
        });
        break;
      case 'selected_elements_clear':
      case 'selected_elements_consumed':
        if (this.#isAppSelected()) useChatStore.getState().clearSelectedElements();
    }
  }

  #becomeReady(): void {
    if (this.state.getState().status === 'ready') return;
    this.state.setState({ status: 'ready' });
    // The settings may have changed while the page was loading.
    this.#sendInit();
    this.#sendSelection();
    if (!this.#hasDiscarded) return;
    this.#hasDiscarded = false;
    this.#post({ type: 'changes_discarded' });
  }

  #startRun(runId: string): void {
    const { appId, existingApp: isEdit } = this.#options;
    this.#stopWatching();
    this.#watch = new ReadyWatch({ appId, runId, isEdit, post: (message) => this.#post(message) });
    const { installedAppId } = this.#watch;
    this.state.setState({ preview: installedAppId ? { appId: installedAppId } : undefined });
    this.#becomeBusy();
  }

  #endRun(end: RunEndMessage): void {
    if (!end.runId || (this.#watch && end.runId !== this.#watch.run.runId)) return;
    const installedAppId = this.#watch?.installedAppId ?? this.appId;
    this.#stopWatching();
    clearSdkActiveRun(this.appId);
    if (end.type === 'error') {
      this.#note({ kind: 'failed', message: end.message || t('authoring.couldNotContinue') });
    } else if (end.type === 'done') {
      markSdkCreateSessionDelivered(this.appId, installedAppId, end.runId);
      this.#note({ kind: 'delivered', installedAppId });
      this.#options.onDelivered?.();
    } else {
      this.#note({ kind: 'idle' });
    }
  }

  /** A delivery counts, whatever becomes of the messages after it. */
  #note(outcome: ChatOutcome): void {
    if (this.#outcome.kind !== 'delivered') this.#outcome = outcome;
  }

  #becomeBusy(): void {
    if (this.state.getState().isBusy) return;
    this.#outcome = { kind: 'answered' };
    this.state.setState({ isBusy: true });
    this.#options.onBusy?.();
  }

  #settle(): void {
    const outcome = this.#outcome;
    if (this.state.getState().isBusy) {
      this.state.setState({ isBusy: false });
      this.#options.onSettled?.(outcome);
    }
    // After a creation, a follow-up belongs to the edit chat that takes this one's place.
    if (this.#options.existingApp || outcome.kind !== 'delivered') this.#sendWaitingPrompt();
  }

  #sendWaitingPrompt(): void {
    const { status, isBusy } = this.state.getState();
    const session = status === 'ready' && !isBusy && consumeSdkAuthoringSession(this.appId);
    if (!session) return;
    const { prompt, attachments, isBuildRequest, ownWords } = session;
    this.#becomeBusy();
    this.#post({
      type: 'send',
      prompt,
      isBuildRequest,
      ownWords,
      pastedTexts: pastedPartsOf(prompt),
      ...(attachments.length > 0 && {
        localPaths: attachments.map(({ path }) => path),
        attachedFiles: attachments.map(({ name }) => name),
      }),
    });
  }

  async #preparePrompt({ requestId, prompt }: { requestId: string; prompt: string }) {
    const reply = { type: 'prepare_prompt_result', requestId } as const;
    try {
      this.#post({ ...reply, prompt, ...(await this.#options.preparePrompt?.(prompt)) });
    } catch (error) {
      console.warn('[SdkIframeChat] before-send hook failed:', messageOf(error));
      this.#post({ ...reply, error: messageOf(error) });
    }
  }

  /** The store holds the selection of whichever app is selected. */
  #sendSelection(): void {
    if (!this.#isAppSelected()) return;
    const elements = useChatStore.getState().selectedElements.map(({ id, ...element }) => element);
    const pastedTexts = pastedPartsOf(elements.map(({ html }) => html).join('\n'));
    this.#post({ type: 'selected_elements', elements, pastedTexts });
  }

  /** A run outlives its page, and would install the app again. */
  #abandonDeletedApp(): void {
    const { server } = useAuthoringServer.getState();
    if (server && this.#watch) {
      const address = `${server.url}/api/chat/${this.#watch.run.runId}/abort`;
      fetch(address, { method: 'POST', headers: bearerHeader(server.token) }).catch(() => {});
    }
    clearSdkActiveRun(this.appId);
    this.#settle();
  }

  #stopWatching(): void {
    this.#watch?.dispose();
    this.#watch = undefined;
  }

  #isCurrentRun = (runId: string | undefined) => !runId || runId === this.#watch?.run.runId;

  #isAppSelected = () => useUIStore.getState().selectedAppId === this.appId;

  #post(message: AuthoringPageMessage): void {
    this.#page?.window.postMessage({ ...message, nonce: this.#nonce }, this.#page.origin);
  }
}

function storeSnapshot(snapshot: Extract<SdkIframeMessage, { type: 'transcript_snapshot' }>): void {
  const { appId, messages, active, runId, sseSeq } = snapshot;
  saveSdkTranscriptSnapshot(appId, messages);
  useAppStore.getState().noteDraftUse(appId);
  if (active && runId) saveSdkActiveRun(appId, { runId, sseSeq });
  else clearSdkActiveRun(appId);
}
