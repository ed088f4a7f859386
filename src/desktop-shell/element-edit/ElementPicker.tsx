import { notePasted } from '@kivostrell/ui/composer/pasted-texts';
import { useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { setPendingHighlight } from '../../bridge/install-notice.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { injectScript } from '../../hooks/app-view-api.ts';
import {
  buildEditModeInjectionJS,
  buildExitEditModeJS,
  buildRemoveShimmerJS,
  buildShimmerJS,
} from '../../page-scripts/edit-mode.ts';
import { buildHighlightJS } from '../../page-scripts/render-animations.ts';
import { onAppEvent, SDK_PREVIEW_RENDERED_EVENT } from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import type { BranchSession } from '../branch/branch-session.ts';
import { ElementEditBar } from './ElementEditBar.tsx';
import {
  mayQuoteOthers,
  parseSelectedElement,
  type SelectedElementInfo,
} from './element-request.ts';

interface ElementPickerProps {
  appId: string;
  session: BranchSession;
  /** The message quotes the app; `ownWords` is the user's part of it. */
  onRequest(message: string, ownWords: string): void;
  /** The element has been picked, and what the user types next belongs in the chat. */
  onDone(): void;
  onExit(): void;
}

/** While it is mounted, a click in the app picks an element and opens the edit bar beside it. */
export function ElementPicker(props: ElementPickerProps) {
  const { appId, session, onRequest, onDone, onExit } = props;
  const [picked, setPicked] = useState<SelectedElementInfo>();
  const exit = useEffectEvent(onExit);

  useEffect(() => {
    const inject = () => injectScript(appId, buildEditModeInjectionJS());
    const exitOnEscape = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing) exit();
    };
    inject();
    window.addEventListener('keydown', exitOnEscape);
    const stopInjecting = onAppEvent(SDK_PREVIEW_RENDERED_EVENT, appId, inject);
    const stopListening = desktopAPI()?.appBridge?.onPageScriptEvent?.((message) => {
      if (message.appId !== appId) return;
      if (message.type === 'qv:edit-mode-exit') exit();
      const element =
        message.type === 'qv:element-selected' && parseSelectedElement(message.payload);
      if (!element) return;
      const app = useAppStore.getState().getApp(appId);
      // The message quotes the element, and others' words must not pass for the user's.
      if (app && mayQuoteOthers(element, app.package)) notePasted(element.html);
      const { addSelectedElement, removeSelectedElement } = useChatStore.getState();
      // Elements without an id or class share a selector. The chat means the one picked last.
      removeSelectedElement(element.selector);
      addSelectedElement({ ...element, id: element.selector });
      setPicked(element);
    });
    return () => {
      window.removeEventListener('keydown', exitOnEscape);
      stopInjecting();
      stopListening?.();
      injectScript(appId, buildExitEditModeJS());
    };
  }, [appId]);

  if (!picked) return null;
  const close = () => {
    setPicked(undefined);
    onDone();
  };
  const send = (message: string, ownWords: string) => {
    // The message describes the element itself, so it needs no chip in the composer.
    useChatStore.getState().removeSelectedElement(picked.selector);
    // Synchronously, because leaving edit mode removes every shimmer.
    flushSync(onExit);
    onRequest(message, ownWords);
    setPendingHighlight(appId, buildHighlightJS([picked.selector]));
    shimmerWhileAgentWorks(appId, session, picked.selector);
  };
  return <ElementEditBar element={picked} onSend={send} onClose={close} />;
}

function shimmerWhileAgentWorks(appId: string, { state }: BranchSession, selector: string): void {
  if (!state.getState().isAuthoring) return;
  injectScript(appId, buildShimmerJS(selector));
  const stop = state.subscribe(({ isAuthoring }) => {
    if (isAuthoring) return;
    stop();
    injectScript(appId, buildRemoveShimmerJS());
  });
}
