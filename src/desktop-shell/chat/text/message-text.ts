// Turns a message's text into segments. Parsing is incremental while the text streams in.
import { removeElementTags } from '../../../../contracts/element-tags.ts';
import { withoutProseMark } from '../../../store/chat/hidden-markers.ts';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { trimMarkdown, trimMarkdownStart } from '../../../store/chat/trim-markdown.ts';
import {
  mayContainMachineText,
  parseThinkingBlocks,
  removeMachineText,
  splitBudgetNotice,
} from './machine-text.ts';
import { summarizeReport } from './report-summary.ts';
import { type TextPiece, TextPieces } from './text-pieces.ts';

export type BodyPiece = TextPiece | { kind: 'thinking' | 'notice'; text: string };

/** The part of a text that one list row renders. */
export interface TextSegment {
  pieces: BodyPiece[];
  linkDefinitions: string;
}

const segmentLength = 1_500;

const shownText = (content: string) => trimMarkdown(removeElementTags(content));

/** What the user can read of the message, as one text. */
export function copiedText({ role, content }: Pick<ChatMessage, 'role' | 'content'>): string {
  const written = role === 'user' ? summarizeReport(content) : withoutProseMark(content);
  const text = shownText(written);
  return mayContainMachineText(text) ? removeMachineText(text, role !== 'user') : text;
}

export class MessageText {
  private content: string | undefined;
  private mayContainMachineText = false;
  private segments: TextSegment[] = [];
  private readonly blocks: TextPieces[] = [];
  private readonly isUser: boolean;

  constructor(isUser: boolean) {
    this.isUser = isUser;
  }

  /** Finished segments keep their identity as the text grows. */
  update(content: string): TextSegment[] {
    if (content === this.content) return this.segments;
    const isGrowing = this.content !== undefined && content.startsWith(this.content);
    const readBefore = isGrowing ? (this.content?.length ?? 0) : 0;
    this.mayContainMachineText =
      (isGrowing && this.mayContainMachineText) || mayContainMachineText(content, readBefore);
    this.content = content;
    this.segments = this.group(this.readPieces(content));
    return this.segments;
  }

  private readPieces(content: string): BodyPiece[] {
    const text = this.isUser ? shownText(content) : trimMarkdownStart(content);
    const cleaned = this.mayContainMachineText ? removeMachineText(text, !this.isUser) : text;
    const { notice, text: rest } = splitBudgetNotice(cleaned);
    const pieces: BodyPiece[] = notice ? [{ kind: 'notice', text: notice }] : [];
    if (!this.mayContainMachineText) return [...pieces, ...this.pieceBlock(0, rest)];
    for (const [index, block] of parseThinkingBlocks(rest).entries()) {
      if (block.type === 'thinking') pieces.push({ kind: 'thinking', text: block.content });
      else pieces.push(...this.pieceBlock(index, block.content));
    }
    return pieces;
  }

  private pieceBlock(index: number, text: string): TextPiece[] {
    this.blocks[index] ??= new TextPieces();
    return this.blocks[index].update(text);
  }

  private group(pieces: BodyPiece[]): TextSegment[] {
    const linkDefinitions = this.blocks.map((block) => block?.linkDefinitions ?? '').join('');
    const segments: TextSegment[] = [];
    for (let start = 0; start < pieces.length; ) {
      let end = start;
      for (let length = 0; end < pieces.length && length < segmentLength; end++) {
        length += lengthOf(pieces[end]);
      }
      const known = this.segments[segments.length];
      const isSame =
        known?.linkDefinitions === linkDefinitions &&
        known.pieces.length === end - start &&
        known.pieces[0] === pieces[start] &&
        known.pieces.at(-1) === pieces[end - 1];
      segments.push(isSame ? known : { pieces: pieces.slice(start, end), linkDefinitions });
      start = end;
    }
    return segments;
  }
}

const lengthOf = (piece?: BodyPiece) =>
  (piece?.kind === 'fence' ? piece.code : piece?.text)?.length ?? 0;
