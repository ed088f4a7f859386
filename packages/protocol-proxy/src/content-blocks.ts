// Turns the pieces of a model's answer into the content blocks of the Messages protocol.

export interface TextBlock {
  type: 'text';
  text: string;
}

export interface ThinkingBlock {
  type: 'thinking';
  thinking: string;
  signature: string;
}

export interface ToolUseBlock {
  type: 'tool_use';
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export type AnswerBlock = TextBlock | ThinkingBlock | ToolUseBlock;

export type BlockDelta =
  | { type: 'text_delta'; text: string }
  | { type: 'thinking_delta'; thinking: string }
  | { type: 'input_json_delta'; partial_json: string };

export type BlockEvent =
  | { type: 'content_block_start'; index: number; content_block: AnswerBlock }
  | { type: 'content_block_delta'; index: number; delta: BlockDelta }
  | { type: 'content_block_stop'; index: number };

/** A fragment of an answer. For a tool call, `text` is a fragment of its JSON input. */
export type AnswerPiece =
  | { type: 'text' | 'thinking'; text: string }
  | { type: 'tool-input'; id: string; name: string; text: string };

/**
 * Writes one answer. Only one block may be open at a time, but providers may interleave parallel
 * tool calls, so whatever arrives during an unfinished call is held back until the end.
 */
export class BlockWriter {
  readonly #emit: (event: BlockEvent) => void;
  /** One entry per block, with its pieces joined. */
  readonly #written: AnswerPiece[] = [];
  readonly #held: AnswerPiece[] = [];
  #open: AnswerPiece | undefined;

  constructor(emit: (event: BlockEvent) => void) {
    this.#emit = emit;
  }

  write(piece: AnswerPiece): void {
    const open = this.#open;
    if (open && isSameBlock(open, piece)) {
      this.#append(open, piece.text);
    } else if (this.#isRedundant(piece)) {
      return;
    } else if (this.#held.length > 0 || (open?.type === 'tool-input' && !parseInput(open.text))) {
      const held = this.#held.find((other) => isSameBlock(other, piece));
      if (held) held.text += piece.text;
      else this.#held.push({ ...piece });
    } else {
      this.#start(piece);
    }
  }

  /** Closes the open block and returns the whole answer. */
  end(): AnswerBlock[] {
    for (const piece of this.#held.splice(0)) this.#start(piece);
    this.#stop();
    return this.#written.map(blockOf);
  }

  /** Empty text opens no block, and a finished tool call is never opened again. */
  #isRedundant(piece: AnswerPiece): boolean {
    if (piece.type !== 'tool-input') return piece.text === '';
    return this.#written.some((written) => isSameBlock(written, piece));
  }

  #start(piece: AnswerPiece): void {
    this.#stop();
    const open = { ...piece, text: '' };
    this.#open = open;
    const index = this.#written.push(open) - 1;
    this.#emit({ type: 'content_block_start', index, content_block: blockOf(open) });
    this.#append(open, piece.text);
  }

  #append(open: AnswerPiece, text: string): void {
    if (!text) return;
    open.text += text;
    const index = this.#written.length - 1;
    this.#emit({ type: 'content_block_delta', index, delta: deltaOf(open, text) });
  }

  #stop(): void {
    if (this.#open) this.#emit({ type: 'content_block_stop', index: this.#written.length - 1 });
    this.#open = undefined;
  }
}

const isSameBlock = (one: AnswerPiece, other: AnswerPiece) =>
  one.type === 'tool-input' && other.type === 'tool-input'
    ? one.id === other.id
    : one.type === other.type;

function blockOf(piece: AnswerPiece): AnswerBlock {
  if (piece.type === 'tool-input') {
    const { id, name, text } = piece;
    return { type: 'tool_use', id, name, input: parseInput(text) ?? {} };
  }
  return piece.type === 'text'
    ? { type: 'text', text: piece.text }
    : { type: 'thinking', thinking: piece.text, signature: '' };
}

function deltaOf({ type }: AnswerPiece, text: string): BlockDelta {
  if (type === 'tool-input') return { type: 'input_json_delta', partial_json: text };
  return type === 'text'
    ? { type: 'text_delta', text }
    : { type: 'thinking_delta', thinking: text };
}

function parseInput(json: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
