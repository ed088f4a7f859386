import { setChatMode, useKivoAgentBridge } from '../../../bridge/bridge-store.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useT } from '../../../store/translate.ts';

/** How much the agent says about the technical side of its work. */
export function ChatModeToggle() {
  const t = useT();
  const chatMode = useKivoAgentBridge((state) => state.chatMode);
  const modes = [
    ['basic', 'Basic', t('composer.plainAnswers')],
    ['advanced', 'Advanced', t('composer.technicalAnswers')],
  ] as const;
  return (
    <fieldset className="flex rounded-full bg-primary/5 p-0.5 text-xs">
      <legend className="sr-only">{t('composer.answerStyle')}</legend>
      {modes.map(([mode, label, title]) => (
        <button
          key={mode}
          type="button"
          title={title}
          aria-pressed={mode === chatMode}
          className="cursor-pointer rounded-full px-2.5 py-1 text-muted hover:text-primary aria-pressed:bg-(--kivo-interactive-active) aria-pressed:font-semibold aria-pressed:text-primary"
          onClick={() => {
            setChatMode(mode);
            // The choice is kept together with the chats.
            useChatStore.getState().save();
          }}
        >
          {label}
        </button>
      ))}
    </fieldset>
  );
}
