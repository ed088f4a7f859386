// Keeps the stores of the shell window and of the chat frame in step. Both run on one thread, so
// changes are copied at once: posted messages could cross, and one would undo the other.
import { delegateRuns, runs } from '../../../bridge/run-dispatch.ts';
import { APP_CONTENT_UPDATED_EVENT } from '../../../store/apps/app-events.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useCreations } from '../../../store/authoring/creations.ts';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useBuildProgress } from '../../../store/build-progress.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useNotificationStore } from '../../../store/notification-store.ts';
import { useSessionStore } from '../../../store/sessions/session-store.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { useTaskQuestion } from '../../a2a/TaskConsent.tsx';
import { useLeaveConfirmation } from '../../sessions/change-session.ts';
import { postToHost } from './frame-protocol.ts';
import { mirrorStores, type Store } from './mirror-store.ts';

const JOIN_EVENT = 'kivostrell:chat-iframe-join';

/** What the chat may do to the shell's navigation. */
const NAVIGATION_ACTIONS = [
  'openKivoAgentSettings',
  'selectKivo',
  'setEditingAppId',
  'openImConfig',
] as const;

/** The frame also takes over the host's actions on these, whose timers and caches must exist once. */
const hostOwned: Store[] = [
  useAppStore,
  useBuildProgress,
  useCreations,
  useKivoAgentBridge,
  useLeaveConfirmation,
  useNotificationStore,
  useSessionStore,
  useTaskQuestion,
];

const describeWindow = () => ({ window, hostOwned, chat: useChatStore, ui: useUIStore, runs });
type ChatWindow = ReturnType<typeof describeWindow>;

/** In the frame. False when no host is listening. */
export function joinHost(): boolean {
  // Before the link exists, or these would replace the host's own actions too.
  for (const action of NAVIGATION_ACTIONS) {
    const navigate = (argument: unknown) => {
      const target = typeof argument === 'string' ? argument : null;
      postToHost({ type: 'kivostrell:chat-navigate', action, target });
    };
    useUIStore.setState({ [action]: navigate });
  }
  const event = new CustomEvent(JOIN_EVENT, { detail: describeWindow(), cancelable: true });
  frameElement?.dispatchEvent(event);
  return event.defaultPrevented;
}

/** In the host. Each page that joins stays linked until it unloads. */
export function acceptChatPages(frame: HTMLIFrameElement): () => void {
  const onJoin = (event: Event) => {
    event.preventDefault();
    const page = (event as CustomEvent<ChatWindow>).detail;
    page.window.addEventListener('pagehide', link(page), { once: true });
  };
  frame.addEventListener(JOIN_EVENT, onJoin);
  return () => frame.removeEventListener(JOIN_EVENT, onJoin);
}

function link(page: ChatWindow): () => void {
  const { save, switchAppInput } = useChatStore.getState();
  const ofPage = page.chat.getState();
  // Only the frame writes the chats; only the host keeps the drafts that were set aside.
  useChatStore.setState({ save: ofPage.save });
  page.chat.setState({ ...dataOf(useChatStore), switchAppInput });
  page.ui.setState(dataOf(useUIStore));
  const stops = [
    ...hostOwned.map((store, index) => {
      const twin = page.hostOwned[index] as Store;
      twin.setState(store.getState());
      return mirrorStores(store, twin);
    }),
    mirrorStores(useChatStore, page.chat),
    // The theme travels as a message.
    mirrorStores(useUIStore, page.ui, ['theme', 'themeMode']),
    delegateRuns(page.runs),
  ];
  page.window.addEventListener(APP_CONTENT_UPDATED_EVENT, ({ detail }: CustomEventInit) =>
    dispatchEvent(new CustomEvent(APP_CONTENT_UPDATED_EVENT, { detail })),
  );
  return () => {
    for (const stop of stops) stop();
    useChatStore.setState({ save });
    useTaskQuestion.setState({ question: null });
  };
}

const dataOf = (store: Store) =>
  Object.fromEntries(
    Object.entries(store.getState()).filter(([, value]) => typeof value !== 'function'),
  );
