// Sends texts and files to a chat, strictly one after the other.
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { sanitizeFileName } from '@kivostrell/node-kit/file-name';
import { messageOf } from '../../contracts/message-of.ts';
import type { ParsedOutbound, ParsedOutboundFile } from '../im/outbound-files.ts';
import { getImTranslator } from '../im/texts.ts';
import { readWechatConfig } from './config.ts';
import * as wire from './wire.ts';

interface Recipient {
  runtime: wire.WechatLogin;
  to: string;
  contextToken?: string | undefined;
  /** For answers. Whoever waits for the outcome should hear of a failure at once. */
  outlivesOutages?: boolean;
}

const OUTAGE_DELAYS_MS = [2_000, 10_000];
const MAX_OUTAGE_DELAY_MS = 60_000;
/** About a day: nobody would learn that the answer was lost. */
const MAX_ATTEMPTS = 1440;
/** Nobody expects a bot to write hours after it was switched off. */
const MAX_ATTEMPTS_WHEN_OFF = 4;
/** The service may just be busy, or its reply got lost. */
const MAX_FAILURES = 4;
/** About an hour. A gateway could refuse just this message, which holds up those behind it. */
const MAX_FAILURES_WHEN_DOWN = 60;

const MEDIA_KINDS = {
  image: { mediaType: wire.WECHAT_MEDIA_IMAGE, type: wire.WECHAT_ITEM_IMAGE },
  video: { mediaType: wire.WECHAT_MEDIA_VIDEO, type: wire.WECHAT_ITEM_VIDEO },
  file: { mediaType: wire.WECHAT_MEDIA_FILE, type: wire.WECHAT_ITEM_FILE },
};

/** Sends an answer and the files that it names. A notice replaces a file that fails. */
export async function sendWechatReply(
  recipient: Recipient,
  { text, files }: ParsedOutbound,
): Promise<void> {
  if (text || files.length === 0) await sendWechatText(recipient, text);
  for (const file of files) {
    await sendWechatMediaFile(recipient, file).catch(async (error) => {
      console.warn('[wechat-bridge] media send failed:', messageOf(error));
      const t = await getImTranslator();
      const heading = t('im.fileNotSent', { name: nameOf(file) });
      await sendWechatText(recipient, `${heading}\n${file.filePath}\n${messageOf(error)}`);
    });
  }
}

export async function sendWechatText(recipient: Recipient, text: string): Promise<void> {
  const shown = text || (await getImTranslator())('im.emptyAnswer');
  for (const chunk of chunkTextByBytes(shown, wire.TEXT_CHUNK_LIMIT_BYTES)) {
    await sendItem(recipient, { type: wire.WECHAT_ITEM_TEXT, text_item: { text: chunk } });
  }
}

/** Never splits a character, and cuts after a line break where one is near. */
function* chunkTextByBytes(text: string, limit: number): Generator<string> {
  const scratch = new Uint8Array(limit);
  for (let rest = text; rest; ) {
    const { read } = new TextEncoder().encodeInto(rest, scratch);
    const lineEnd = rest.lastIndexOf('\n', read - 1) + 1;
    const end = read < rest.length && lineEnd > read / 2 ? lineEnd : read;
    yield rest.slice(0, end);
    rest = rest.slice(end);
  }
}

async function sendWechatMediaFile(recipient: Recipient, file: ParsedOutboundFile): Promise<void> {
  const { filePath, isWithheld } = file;
  if (isWithheld) throw new Error((await getImTranslator())('im.fileWithheld'));
  const found = await stat(filePath).catch(() => undefined);
  if (!found?.isFile()) throw new Error(`file not found: ${filePath}`);
  if (found.size > wire.MAX_MEDIA_BYTES) throw new Error('the file is larger than 100 MB');
  const kind = resolveWechatMediaKind(filePath);
  const { mediaType, type } = MEDIA_KINDS[kind];
  const upload = { to: recipient.to, content: await readFile(filePath), mediaType };
  const uploaded = await wire.uploadWechatMedia(recipient.runtime, upload);
  const media = {
    encrypt_query_param: uploaded.downloadEncryptedQueryParam,
    aes_key: btoa(uploaded.aeskey),
    encrypt_type: 1,
  };
  const fields = {
    image: { mid_size: uploaded.fileSizeCiphertext },
    video: { video_size: uploaded.fileSizeCiphertext },
    file: { file_name: sanitizeFileName(nameOf(file)), len: String(uploaded.fileSize) },
  }[kind];
  await sendItem(recipient, { type, [`${kind}_item`]: { media, ...fields } });
}

function resolveWechatMediaKind(path: string): keyof typeof MEDIA_KINDS {
  if (/\.(png|jpe?g|gif|bmp|webp)$/i.test(path)) return 'image';
  return /\.(mp4|m4v|mov)$/i.test(path) ? 'video' : 'file';
}

const nameOf = (file: ParsedOutboundFile) => file.fileName || basename(file.filePath);

async function sendItem(recipient: Recipient, item: object): Promise<void> {
  const { runtime, to, contextToken, outlivesOutages } = recipient;
  const msg = {
    from_user_id: '',
    to_user_id: to,
    client_id: randomUUID(),
    message_type: wire.WECHAT_MESSAGE_FROM_BOT,
    message_state: 2,
    item_list: [item],
    ...(contextToken && { context_token: contextToken }),
  };
  let failures = 0;
  for (let attempt = 1; ; attempt++) {
    try {
      await wire.apiPostJson(runtime, 'sendmessage', { msg });
      return;
    } catch (error) {
      const isOff = readWechatConfig()?.enabled === false;
      const maxAttempts = isOff ? MAX_ATTEMPTS_WHEN_OFF : MAX_ATTEMPTS;
      const isDown = error instanceof wire.ServiceDownError;
      // It may have arrived after all. Better twice than never: the user would have the work done again.
      const isLast =
        !wire.isUnreachable(error) &&
        ++failures >= (isDown ? MAX_FAILURES_WHEN_DOWN : MAX_FAILURES);
      const isHopeless = isLast || error instanceof wire.LoginExpiredError;
      if (!outlivesOutages || isHopeless || attempt >= maxAttempts) throw error;
    }
    const delayMs = OUTAGE_DELAYS_MS[attempt - 1] ?? MAX_OUTAGE_DELAY_MS;
    await sleep(delayMs, undefined, { ref: false });
  }
}
