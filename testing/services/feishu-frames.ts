// The protobuf frames of the platform's WebSocket, which its SDK doesn't export.

const FIELD = { seqId: 1, logId: 2, service: 3, method: 4, header: 5, payload: 8 };

function varint(value: number): number[] {
  return value < 128 ? [value] : [(value & 127) | 128, ...varint(value >>> 7)];
}

const numberField = (id: number, value: number) => Buffer.from([id << 3, ...varint(value)]);

function bytesField(id: number, ...parts: (string | Buffer)[]): Buffer {
  const bytes = Buffer.concat(parts.map((part) => Buffer.from(part)));
  return Buffer.concat([Buffer.from([(id << 3) | 2, ...varint(bytes.length)]), bytes]);
}

export function encodeFrame(
  method: 'control' | 'data',
  headers: Record<string, string>,
  payload: string,
): Buffer {
  return Buffer.concat([
    numberField(FIELD.seqId, 0),
    numberField(FIELD.logId, 0),
    numberField(FIELD.service, 1),
    numberField(FIELD.method, method === 'data' ? 1 : 0),
    ...Object.entries(headers).map(([key, value]) =>
      bytesField(FIELD.header, bytesField(1, key), bytesField(2, value)),
    ),
    bytesField(FIELD.payload, payload),
  ]);
}

export function decodeFrame(frame: Buffer): { headers: Record<string, string | undefined> } {
  const headers = readBytesFields(frame)
    .filter(([id]) => id === FIELD.header)
    .map(([, header]) => readBytesFields(header).map(([, text]) => text.toString()));
  return { headers: Object.fromEntries(headers) };
}

/** Skips the number fields. */
function readBytesFields(message: Buffer): [id: number, bytes: Buffer][] {
  const fields: [number, Buffer][] = [];
  let offset = 0;
  const readVarint = (): number => {
    const byte = message.readUInt8(offset++);
    return byte < 128 ? byte : (byte & 127) + 128 * readVarint();
  };
  while (offset < message.length) {
    const tag = readVarint();
    const valueOrLength = readVarint();
    if ((tag & 7) !== 2) continue;
    fields.push([tag >> 3, message.subarray(offset, offset + valueOrLength)]);
    offset += valueOrLength;
  }
  return fields;
}
