// Recovers the model's cards (fenced blocks of the form ```card:<kind>) from streamed text.
export interface Card {
  kind: string;
  /** The body as JSON, or `{ raw }` if it does not parse. */
  payload: unknown;
}

interface CardHandlers {
  onCard?(card: Card): void;
  onText?(text: string): void;
}

const fence = '```';
const openingMarker = /```card:([A-Za-z][\w.-]*)(\n?)/;
/** Enough for an opening marker whose kind has not begun yet. */
const heldBackChars = 16;

export function createCardFenceParser({ onCard, onText }: CardHandlers = {}) {
  /** Received but not yet emitted. Inside a card, this is its body so far. */
  let held = '';
  let openCard: { kind: string; startedAt: number } | undefined;

  function emitText(length: number): void {
    if (length <= 0) return;
    onText?.(held.slice(0, length));
    held = held.slice(length);
  }

  function open(): boolean {
    const match = openingMarker.exec(held);
    emitText(match ? match.index : held.length - heldBackChars);
    if (!match) return false;
    const [marker, kind = '', lineFeed] = match;
    // The kind may go on in the next chunk.
    if (!lineFeed && marker.length === held.length) return false;
    held = held.slice(marker.length);
    openCard = { kind, startedAt: Date.now() };
    return true;
  }

  function close(kind: string): boolean {
    const end = held.indexOf(fence);
    if (end < 0) return false;
    const payload = parseBody(held.slice(0, end).trim());
    held = held.slice(end + fence.length).replace(/^\n/, '');
    openCard = undefined;
    onCard?.({ kind, payload });
    return true;
  }

  return {
    feedChunk(chunk: string): void {
      held += chunk;
      let hasAdvanced = true;
      while (hasAdvanced) hasAdvanced = openCard ? close(openCard.kind) : open();
    },
    /** Emits what is held; a card that was never closed becomes plain text. */
    endTurn(): void {
      if (openCard) held = `${fence}card:${openCard.kind}\n${held}`;
      openCard = undefined;
      emitText(held.length);
    },
    getDebugState: () => ({
      inFence: openCard !== undefined,
      fenceKind: openCard?.kind ?? null,
      bufferLen: openCard ? 0 : held.length,
      fenceStartedAt: openCard?.startedAt ?? -1,
    }),
  };
}

export function assistantTextHasCard(text: string, kind: string): boolean {
  return [...text.matchAll(new RegExp(openingMarker, 'g'))].some((match) => match[1] === kind);
}

function parseBody(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return { raw: body };
  }
}
