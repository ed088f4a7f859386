// One encrypted message on the wire: body length (2 bytes), counter (4 bytes), ciphertext.
// Big-endian. Visitor and host share this codec.

const FRAME_HEADER_LEN = 2;
const FRAME_COUNTER_LEN = 4;
const FRAME_MAX_BODY = 0xffff;
const FRAME_MAX_CIPHERTEXT = FRAME_MAX_BODY - FRAME_COUNTER_LEN;
const FRAME_COUNTER_MAX = 0xffffffff;
const CIPHERTEXT_OFFSET = FRAME_HEADER_LEN + FRAME_COUNTER_LEN;

interface DecodedVisitorFrame {
  counter: number;
  ciphertext: Uint8Array;
  /** How many bytes of the input the frame took. */
  consumed: number;
}

class VisitorFrameTooShortError extends Error {
  override name = 'VisitorFrameTooShortError';
  need: number;
  have: number;
  constructor(need: number, have: number) {
    super(`frame too short: need ${need} have ${have}`);
    this.need = need;
    this.have = have;
  }
}

class VisitorFrameLengthMismatchError extends Error {
  override name = 'VisitorFrameLengthMismatchError';
  observed: number;
  constructor(observed: number, detail: string) {
    super(`frame length mismatch (${observed}): ${detail}`);
    this.observed = observed;
  }
}

class VisitorFrameCounterRangeError extends Error {
  override name = 'VisitorFrameCounterRangeError';
  counter: number;
  constructor(counter: number) {
    super(`frame counter ${counter} out of uint32 range`);
    this.counter = counter;
  }
}

export const isFrameCounter = (value: number) =>
  Number.isInteger(value) && value >= 0 && value <= FRAME_COUNTER_MAX;

export const viewOf = (bytes: Uint8Array) =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export function packVisitorFrame(counter: number, ciphertext: Uint8Array): Uint8Array {
  if (!isFrameCounter(counter)) throw new VisitorFrameCounterRangeError(counter);
  requireBytes(ciphertext, 'ciphertext');
  const bodyLength = FRAME_COUNTER_LEN + ciphertext.length;
  if (bodyLength > FRAME_MAX_BODY) {
    const detail = `ciphertext ${ciphertext.length} exceeds max ${FRAME_MAX_CIPHERTEXT}`;
    throw new VisitorFrameLengthMismatchError(bodyLength, detail);
  }
  const frame = new Uint8Array(FRAME_HEADER_LEN + bodyLength);
  viewOf(frame).setUint16(0, bodyLength);
  viewOf(frame).setUint32(FRAME_HEADER_LEN, counter);
  frame.set(ciphertext, CIPHERTEXT_OFFSET);
  return frame;
}

/** Decodes the first frame; more bytes may follow it. */
export function unpackVisitorFrame(input: Uint8Array): DecodedVisitorFrame {
  requireBytes(input, 'input');
  if (input.length < FRAME_HEADER_LEN) {
    throw new VisitorFrameTooShortError(FRAME_HEADER_LEN, input.length);
  }
  const bodyLength = viewOf(input).getUint16(0);
  if (bodyLength < FRAME_COUNTER_LEN) {
    const detail = 'body too small (must include 4-byte counter)';
    throw new VisitorFrameLengthMismatchError(bodyLength, detail);
  }
  const consumed = FRAME_HEADER_LEN + bodyLength;
  if (input.length < consumed) throw new VisitorFrameTooShortError(consumed, input.length);
  return {
    counter: viewOf(input).getUint32(FRAME_HEADER_LEN),
    // Not `slice`, which on a Buffer makes no copy.
    ciphertext: new Uint8Array(input.subarray(CIPHERTEXT_OFFSET, consumed)),
    consumed,
  };
}

function requireBytes(value: unknown, name: string): void {
  if (value instanceof Uint8Array) return;
  throw new VisitorFrameLengthMismatchError(0, `${name} must be a byte array`);
}
