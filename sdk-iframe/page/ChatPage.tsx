import { Button, FileDropZone } from '@kivostrell/ui';
import { handleCardAction } from './cards/handle-action.ts';
import { Composer } from './composer/Composer.tsx';
import { stageChosenFiles } from './composer/input.ts';
import { clearConversation } from './conversation.ts';
import { renderer } from './render.ts';
import { usePageState } from './state.ts';
import { t } from './texts/catalog.ts';
import { Transcript } from './transcript/view/Transcript.tsx';

export function ChatPage() {
  const isEmbedded = usePageState((state) => state.isEmbedded);
  const title = usePageState((state) => state.config.appName) || t('chat.newApp');
  // Renders the texts again when the locale changes.
  usePageState((state) => state.locale);
  return (
    <main className="flex h-full flex-col" aria-labelledby="chatTitle">
      {/* The host has a heading of its own. */}
      <header
        className={
          isEmbedded
            ? 'sr-only'
            : 'flex items-center justify-between border-b border-line px-4 py-2'
        }
      >
        <h1 id="chatTitle" className="font-semibold">
          {title}
        </h1>
        {!isEmbedded && (
          <Button id="clear" tone="quiet" title={t('chat.clearTitle')} onClick={clearConversation}>
            {t('chat.clear')}
          </Button>
        )}
      </header>
      <FileDropZone label={t('chat.dropFiles')} onFiles={stageChosenFiles}>
        <Transcript renderer={renderer} onAction={handleCardAction} />
        <Composer />
      </FileDropZone>
    </main>
  );
}
