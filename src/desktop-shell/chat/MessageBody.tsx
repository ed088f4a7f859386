// Renders the segment of a message's text that belongs to one list row.
import { MarkdownBlock } from './renderers/MarkdownBlock.tsx';
import { Code } from './renderers/markdown-elements.tsx';
import { ThinkingBlock } from './ThinkingBlock.tsx';
import type { BodyPiece, TextSegment } from './text/message-text.ts';

interface MessageBodyProps {
  segment: TextSegment;
  /** More text may follow these pieces. */
  isStreaming: boolean;
}

export function MessageBody({ segment, isStreaming }: MessageBodyProps) {
  const { pieces, linkDefinitions } = segment;
  return pieces.map((piece, index) => (
    <Piece
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece is identified by its position
      key={index}
      piece={piece}
      linkDefinitions={linkDefinitions}
      isUnfinished={isStreaming && index === pieces.length - 1}
    />
  ));
}

interface PieceProps {
  piece: BodyPiece;
  linkDefinitions: string;
  isUnfinished: boolean;
}

function Piece({ piece, linkDefinitions, isUnfinished }: PieceProps) {
  switch (piece.kind) {
    case 'notice':
      return <SystemWarningCallout detail={piece.text} />;
    case 'thinking':
      return <ThinkingBlock content={piece.text} />;
    case 'fence':
      return <Code code={piece.code} info={piece.info} isOpen={piece.isOpen && isUnfinished} />;
    case 'prose':
      return (
        <MarkdownBlock
          content={piece.text}
          isUnfinished={isUnfinished}
          continuesList={piece.continuesList ?? false}
          linkDefinitions={linkDefinitions}
        />
      );
  }
}

function SystemWarningCallout({ detail }: { detail: string }) {
  return (
    <div role="note" aria-label="Session budget warning" className="budget-notice">
      <strong>Session budget:</strong> {detail}
    </div>
  );
}
