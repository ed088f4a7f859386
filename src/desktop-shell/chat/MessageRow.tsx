// One row of the list: a whole message, or a part of a long one.
import { cx, IconButton } from '@kivostrell/ui';
import { Check, Copy, MousePointer2, Smartphone } from 'lucide-react';
import { memo, Suspense, useState } from 'react';
import { readElementTags } from '../../../contracts/element-tags.ts';
import { type ChatMessage, creationTime } from '../../store/chat/message.ts';
import { useT } from '../../store/translate.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { A2ACardHeader } from './A2ACardHeader.tsx';
import { ActivityList } from './ActivityList.tsx';
import { AttachmentCard } from './attachments/AttachmentCard.tsx';
import { InlineFile } from './InlineFile.tsx';
import type { MessageRow as Row } from './list/chat-rows.ts';
import { ImageOmittedBadge, PartialBadge, ResendButton } from './MessageBadges.tsx';
import { MessageBody } from './MessageBody.tsx';
import { HarmlessAddresses } from './renderers/OutsideImage.tsx';
import { formattedText } from './text/formatted-text.ts';
import { copiedText } from './text/message-text.ts';
import { useCopy } from './use-copy.ts';

interface MessageRowProps {
  row: Row;
  isStreaming: boolean;
}

const newMs = 500;

export const MessageRow = memo(function MessageRow({ row, isStreaming }: MessageRowProps) {
  const { message, card, segment, isFirst, isLast, isGrouped } = row;
  const { role, badges, attachment, attachments, a2aSource, awaitsModel } = message;
  const harmless = message.harmlessAddresses ?? (role === 'user' ? undefined : []);
  const isFile = attachment || attachments?.length;
  // Only new messages fade in, not rows that scroll into view.
  const [isNew] = useState(() => Date.now() - (creationTime(message.id) ?? 0) < newMs);
  // The status row takes the timestamp's place until the answer is complete.
  const showsTime = isLast && !isFile && row.showTimestamp && !isStreaming;
  return (
    <div
      className="message-row"
      data-role={role}
      data-first={isFirst}
      data-last={isLast}
      data-grouped={isFirst && isGrouped}
      data-new={isFirst && isNew}
    >
      {isFirst && <MessageHeader message={message} />}
      {isFile ? (
        <AttachmentCard message={message} />
      ) : (
        <div
          // The second class is a styling hook for shell themes.
          className={`message-text kivo-shell-bubble-${role === 'user' ? 'out' : 'in'}`}
          data-role={role}
          data-first={isFirst}
          data-last={isLast}
          data-mirrored={Boolean(message.source)}
          data-trust={trustOf(message)}
          data-a2a-source={a2aSource && (a2aSource.appId ?? 'main')}
          data-a2a-status={a2aSource?.status}
        >
          {isFirst && a2aSource && <A2ACardHeader source={a2aSource} />}
          {card?.Card && (
            <ErrorBoundary>
              <Suspense fallback={<p className="loading-card">Loading…</p>}>
                <card.Card data={card.data} messageId={message.id} />
              </Suspense>
            </ErrorBoundary>
          )}
          {segment && (
            <HarmlessAddresses value={harmless}>
              <MessageBody segment={segment} isStreaming={isStreaming && isLast} />
            </HarmlessAddresses>
          )}
          {isLast && <FilesAndSteps row={row} />}
        </div>
      )}
      {isLast && badges?.image_omitted && <ImageOmittedBadge badge={badges.image_omitted} />}
      {isLast && !isFile && badges?.partial && <PartialBadge />}
      {isLast && awaitsModel && <ResendButton messageId={message.id} />}
      {showsTime && <TimeRow message={message} canCopy={Boolean(segment) && !a2aSource} />}
    </div>
  );
}, isSameRow);

function trustOf({ sourceConfidence, badges }: ChatMessage) {
  if (sourceConfidence === 'low') return 'low';
  return badges?.partial ? 'partial' : undefined;
}

/** A streaming message is a new object on every frame, but most of its rows are unchanged. */
function isSameRow(before: MessageRowProps, after: MessageRowProps): boolean {
  const [one, other] = [before.row, after.row];
  const isSamePart =
    one.segment === other.segment &&
    one.card?.data === other.card?.data &&
    one.isFirst === other.isFirst &&
    one.isLast === other.isLast &&
    one.isGrouped === other.isGrouped &&
    one.showTimestamp === other.showTimestamp &&
    (!one.isLast || (before.isStreaming === after.isStreaming && one.steps === other.steps));
  return isSamePart && renderedFields.every((field) => one.message[field] === other.message[field]);
}

const renderedFields = [
  'id',
  'a2aSource',
  'attachment',
  'attachments',
  'awaitsModel',
  'badges',
  'files',
  'harmlessAddresses',
  'timestamp',
] as const satisfies (keyof ChatMessage)[];

/**
 * The sender's name for screen readers, plus the source label and element chips of a user message.
 */
function MessageHeader({ message }: { message: ChatMessage }) {
  const t = useT();
  if (message.role === 'assistant')
    return <span className="sr-only">{t('messages.agentSaid')}</span>;
  const { source, content } = message;
  const sourceLabel = source?.startsWith('mobile')
    ? t('messages.mobileSourceLabel')
    : source === 'external'
      ? t('messages.mobileOtherDevice')
      : source;
  return (
    <>
      <span className="sr-only">{t('messages.youSaid')}</span>
      {sourceLabel && (
        <p className="source-label">
          <Smartphone className="size-3" />
          {sourceLabel}
        </p>
      )}
      {readElementTags(content).map((tag, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same element may be named twice
        <span key={index} className="element-chip">
          <MousePointer2 className="size-3" />
          <span className="truncate">{tag}</span>
        </span>
      ))}
    </>
  );
}

function FilesAndSteps({ row }: { row: Row }) {
  const { message, segment, card, steps } = row;
  const { files } = message;
  return (
    <>
      {files && files.length > 0 && (
        <div className="inline-files">
          {files.map((file, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: files are only ever added
            <InlineFile key={index} file={file} />
          ))}
        </div>
      )}
      <ActivityList activities={steps} standalone={!segment && !card && !files?.length} />
    </>
  );
}

function TimeRow({ message, canCopy }: { message: ChatMessage; canCopy: boolean }) {
  const t = useT();
  const [isCopied, copy] = useCopy(1_400);
  const label = isCopied ? t('messages.copied') : t('messages.copyMessage');
  return (
    <div className="time-row">
      {message.timestamp && <span>{message.timestamp}</span>}
      {canCopy && (
        <IconButton
          icon={isCopied ? Check : Copy}
          label={label}
          size="sm"
          className={cx('size-5.5 min-h-0', isCopied && 'bg-accent/12 text-accent-text')}
          onClick={() => {
            const text = copiedText(message);
            void copy(text, message.role === 'assistant' ? formattedText(text) : undefined);
          }}
        />
      )}
    </div>
  );
}
