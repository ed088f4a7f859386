// Word, Excel and PowerPoint files are ZIP archives of XML parts that refer to each other.
import { posix } from 'node:path';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { unzipSync } from 'fflate';
import { parseXml } from './xml.ts';

const maxUnpackedMb = 100;
const binaryFormatMark = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const richTextMark = Buffer.from('{\\rtf');

export class OfficeFile {
  readonly #parts: Map<string, Uint8Array>;

  constructor(bytes: Buffer) {
    // An encrypted file has the frame of the old formats.
    if (bytes.subarray(0, 8).equals(binaryFormatMark)) {
      const isEncrypted = bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'));
      throw new Error(
        isEncrypted
          ? 'it is protected by a password'
          : 'it has an old binary format and must be saved as .docx, .xlsx or .pptx first',
      );
    }
    // Old programs also named it .doc.
    if (bytes.subarray(0, 5).equals(richTextMark)) {
      throw new Error('it is rich text (RTF) and must be saved as .docx first');
    }
    this.#parts = unpack(bytes);
  }

  /** The name of the part that everything else hangs on. */
  findMain(pattern: RegExp): string {
    const name = [...this.#parts.keys()].find((one) => pattern.test(one));
    if (name === undefined) throw new Error('it is a file of another kind');
    return name;
  }

  /** The XML of a part. Empty if there is none. */
  read(name: string): string {
    return new TextDecoder().decode(this.#parts.get(name));
  }

  /** The XML of all parts. */
  get texts(): string[] {
    return [...this.#parts.keys()].map((name) => this.read(name));
  }

  /** The names of the parts that a part refers to, by the ids that it uses for them. */
  linksOf(name: string): Map<string, string> {
    const folder = posix.dirname(name);
    const links = new Map<string, string>();
    parseXml(this.read(`${folder}/_rels/${posix.basename(name)}.rels`), {
      open(_tag, { Id, Target }) {
        if (Id && Target) links.set(Id, posix.resolve('/', folder, Target).slice(1));
      },
    });
    return links;
  }
}

function unpack(bytes: Uint8Array): Map<string, Uint8Array> {
  let unpackedBytes = 0;
  const isWanted = ({ name, originalSize }: { name: string; originalSize: number }) => {
    if (!/\.(xml|rels)$/.test(name)) return false;
    unpackedBytes += originalSize;
    return unpackedBytes <= maxUnpackedMb * 1_000_000;
  };
  let parts: Record<string, Uint8Array>;
  try {
    parts = unzipSync(bytes, { filter: isWanted });
  } catch (error) {
    throw new Error(`it is damaged or no Office file (${messageOf(error)})`);
  }
  if (unpackedBytes > maxUnpackedMb * 1_000_000) {
    throw new Error(`it unpacks to more than ${maxUnpackedMb} MB`);
  }
  return new Map(Object.entries(parts));
}
