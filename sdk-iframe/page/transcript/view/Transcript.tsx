import { memo, useCallback, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import type { Locale } from '../../../../contracts/texts/translator.ts';
import { getLocale, t } from '../../texts/catalog.ts';
import { CardView } from '../cards/CardView.tsx';
import type { CardAction } from '../cards/card-actions.ts';
import { ActionContext, ProgressContext } from '../cards/contexts.ts';
import type { Row } from '../rows/row.ts';
import {
  AssistantBubble,
  ChoiceTag,
  EmptyState,
  SystemLine,
  TypingDots,
  UserBubble,
} from './message-rows.tsx';
import type { TranscriptFrame, TranscriptRenderer } from './renderer.ts';
import { useFollowEnd } from './use-follow-end.ts';
import { CollapsedLines, DevPanel, WorkLine } from './work-rows.tsx';

/** The last blocks are always laid out, so that the position of the log's end is exact. */
const exactBlocks = 2;

interface TranscriptProps {
  renderer: TranscriptRenderer;
  onAction(action: CardAction): void;
}

/** The scrolling log of the chat. It fills the free height of a flex column. */
export function Transcript(props: TranscriptProps) {
  const frame = useSyncExternalStore(props.renderer.subscribe, props.renderer.getFrame);
  // A screen reader reads out what is added to a log: the saved conversation must come with it.
  return frame.blocks.length > 0 ? (
    <Log {...props} frame={frame} />
  ) : (
    <div className="transcript" />
  );
}

function Log({ renderer, frame, onAction }: TranscriptProps & { frame: TranscriptFrame }) {
  const logRef = useFollowEnd(renderer, frame);

  // A new handler must not render every card again.
  const handler = useRef(onAction);
  useLayoutEffect(() => {
    handler.current = onAction;
  });
  const act = useCallback((action: CardAction) => handler.current(action), []);

  return (
    <div
      ref={logRef}
      className="transcript"
      role="log"
      aria-label={t('transcript.log')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll the log
      tabIndex={0}
    >
      <ActionContext value={act}>
        <ProgressContext value={frame.progress}>
          {frame.blocks.map(({ id, rows }, index) => (
            <BlockView
              key={id}
              rows={rows}
              isSkippable={index < frame.blocks.length - exactBlocks}
              devMode={frame.devMode}
              locale={getLocale()}
            />
          ))}
        </ProgressContext>
      </ActionContext>
    </div>
  );
}

interface ViewOptions {
  devMode: boolean;
  /** Only compared by `memo`, so that a change of language renders the rows' texts again. */
  locale: Locale;
}

interface BlockProps extends ViewOptions {
  rows: Row[];
  /** The browser need not lay the block out while it is off screen. */
  isSkippable: boolean;
}

const BlockView = memo(function BlockView({ rows, isSkippable, ...options }: BlockProps) {
  return (
    <div
      className="transcript-block"
      data-skippable={isSkippable}
      data-empty={rows[0]?.kind === 'empty'}
    >
      {rows.map((row) => (
        <RowView key={row.key} row={row} {...options} />
      ))}
    </div>
  );
});

const RowView = memo(function RowView({ row, devMode }: { row: Row } & ViewOptions) {
  switch (row.kind) {
    case 'user':
      return <UserBubble row={row} />;
    case 'choice':
      return <ChoiceTag label={row.label} text={row.text} />;
    case 'assistant':
      return <AssistantBubble text={row.text} />;
    case 'typing':
      return <TypingDots text={row.text} />;
    case 'system':
      return <SystemLine text={row.text} severity={row.severity} />;
    case 'card':
      return <CardView row={row} />;
    case 'work':
      return <WorkLine row={row} devMode={devMode} />;
    case 'collapsed':
      return <CollapsedLines rows={row.rows} devMode={devMode} />;
    case 'empty':
      return <EmptyState />;
    case 'dev':
      return <DevPanel events={row.events} />;
  }
});
