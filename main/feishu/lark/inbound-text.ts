// Turns a message of any type into text for the agent.
import { withoutOrder } from '@kivostrell/kivoagent/run/words';
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isOneOf, isRecord, isText, listOf, recordOf } from '../../../contracts/records.ts';
import { type Attachment, saveAttachment } from './attachments.ts';
import { type LarkRestClient, segment } from './client.ts';

export interface RawMessage {
  message_id: string;
  message_type?: string;
  content?: string;
  mentions?: { key?: string; name?: string }[];
}

interface StoredMessage {
  message_id: string;
  msg_type?: string;
  body?: { content?: string };
  sender?: { id?: string };
  mentions?: RawMessage['mentions'];
  /** In epoch milliseconds. */
  create_time?: string;
}

/** Opens the tag of a message that was written earlier: a “tomorrow” in it counts from then. */
export function openingOf(tag: string, from = '', writtenAt?: string | number): string {
  const time = writtenAt ? ` at="${showTime(Number(writtenAt))}"` : '';
  return `<${tag} from="${escapeHtml(from)}"${time}>`;
}

type Content = Record<string, unknown>;
/** Resolves to the hint that follows an attachment's tag. */
type Attach = (attachment: Omit<Attachment, 'messageId'>) => Promise<string>;

const MAX_FORWARD_PAGES = 20;

/** The files of strangers are left where they are: they would take the room of the owner's. */
export async function extractInboundText(
  client: LarkRestClient,
  message: RawMessage,
  isFromOwner: () => Promise<boolean>,
): Promise<string> {
  const messageId = message.message_id;
  if (message.message_type === 'merge_forward') return readForward(client, messageId);
  return convert(message, async (attachment) => {
    const name = attachment.name ? `original_name: ${JSON.stringify(attachment.name)}, ` : '';
    try {
      if (!(await isFromOwner())) throw new Error('its sender does not own the bot');
      const path = await saveAttachment(client, { ...attachment, messageId });
      return `\n[Attached ${attachment.type}: ${name}path: ${JSON.stringify(path)}]`;
    } catch (error) {
      return `\n[The ${attachment.type} was not downloaded: ${name}${messageOf(error)}]`;
    }
  });
}

/** Only the sender has written what `convert` takes from these. */
const ownTypes = [
  'text',
  'post',
  'image',
  'file',
  'audio',
  'media',
  'location',
  'share_chat',
  'share_user',
] as const;

/** Whether others may have written what it says: its sender passes on messages, a card, a task or a vote. */
export const isPassedOn = ({ message_type: type = '', content }: RawMessage): boolean =>
  type === 'merge_forward' ||
  (!isOneOf(ownTypes, type) && collectLabels(parseContent(content)).length > 0);

async function convert(message: RawMessage, attach: Attach): Promise<string> {
  const { message_type: type = 'unknown', mentions } = message;
  const content = parseContent(message.content);
  const withNames = (text: string) =>
    text.replace(/@_(?:user_\d+|all)/g, (key) => {
      const name = mentions?.find((mention) => mention.key === key)?.name;
      return name ? `@${name}` : key;
    });

  if (!isOneOf(ownTypes, type)) {
    return [tag('message', { type, ...collectTimes(content) }), ...collectLabels(content)].join(
      '\n',
    );
  }
  switch (type) {
    case 'text':
      return withNames(textOf(content.text));
    case 'post':
      return withNames(await convertPost(content, attach));
    case 'image':
      return convertImage(content, attach);
    case 'file':
    case 'audio':
    case 'media':
      return convertFile(type, content, attach);
    case 'location': {
      const coords = `lat:${textOf(content.latitude)},lng:${textOf(content.longitude)}`;
      return tag('location', { name: textOf(content.name), coords });
    }
    case 'share_chat':
      return tag('shared_chat', { id: textOf(content.chat_id) });
    case 'share_user':
      return tag('shared_user', { id: textOf(content.user_id) });
  }
}

async function convertImage(content: Content, attach: Attach): Promise<string> {
  const key = textOf(content.image_key);
  return tag('image', { key }) + (await attach({ type: 'image', key }));
}

async function convertFile(type: string, content: Content, attach: Attach): Promise<string> {
  const [key, name] = [textOf(content.file_key), withoutOrder(textOf(content.file_name))];
  const label = tag(type === 'media' ? 'video' : type, { key, name });
  return label + (await attach({ type: 'file', key, name }));
}

/** Rich text: a title and paragraphs of elements, sometimes under a locale's key. */
async function convertPost(content: Content, attach: Attach): Promise<string> {
  const post = content.content ? content : (Object.values(content).find(isRecord) ?? {});
  const convertElement = async (element: Content) => {
    const text = textOf(element.text);
    if (element.tag === 'img') return `${await convertImage(element, attach)}\n`;
    if (element.tag === 'media') return `${await convertFile('media', element, attach)}\n`;
    if (element.tag === 'a') return `[${text}](${textOf(element.href)})`;
    if (element.tag === 'at') return `@${textOf(element.user_name || element.user_id)}`;
    return element.tag === 'code_block' ? `\`\`\`\n${text}\n\`\`\`` : text;
  };
  const paragraphs = await Promise.all(
    listOf(post.content).map(async (elements) =>
      (await Promise.all(listOf(elements).filter(isRecord).map(convertElement))).join(''),
    ),
  );
  return [textOf(post.title), ...paragraphs].join('\n').trim();
}

async function readForward(client: LarkRestClient, messageId: string): Promise<string> {
  const lines: string[] = [];
  let pageToken: string | undefined;
  try {
    for (let page = 0; page === 0 || (pageToken && page < MAX_FORWARD_PAGES); page++) {
      const reply = await requestMessages(client, messageId, pageToken);
      for (const one of reply.items ?? []) {
        const { message_id, msg_type, body, sender, mentions, create_time } = one;
        // The list includes the forward itself, and the contents of nested ones.
        if (msg_type === 'merge_forward') continue;
        const item = { message_id, message_type: msg_type, content: body?.content, mentions };
        // The platform doesn't serve the files of forwarded messages.
        const text = escapeHtml(await convert(item, async () => ''));
        // Strangers write these, so they must not be able to close the block.
        lines.push(`${openingOf('message', sender?.id, create_time)}${text}</message>`);
      }
      pageToken = reply.has_more ? reply.page_token : undefined;
    }
  } catch (error) {
    lines.push(`[The forwarded messages could not be read: ${messageOf(error)}]`);
  }
  return ['<forwarded_messages>', ...lines, '</forwarded_messages>'].join('\n');
}

/** The message that another one replies to, which may only say "this one". Never rejects. */
export async function readParent(
  client: LarkRestClient,
  parentId: string,
  isFromOwner: () => Promise<boolean>,
): Promise<{
  text: string;
  senderId?: string | undefined;
  isPassedOn?: boolean;
  /** So nobody's words are in the text. */
  isUnread?: boolean;
}> {
  try {
    const { items } = await requestMessages(client, parentId);
    const [parent] = items ?? [];
    if (!parent) throw new Error('it is gone');
    const { msg_type: message_type, body, sender, mentions, create_time } = parent;
    const message = { message_id: parentId, message_type, content: body?.content, mentions };
    const text = escapeHtml(await extractInboundText(client, message, isFromOwner));
    return {
      text: `${openingOf('replies_to', sender?.id, create_time)}${text}</replies_to>`,
      senderId: sender?.id,
      isPassedOn: isPassedOn(message),
    };
  } catch (error) {
    const text = `[This replies to a message that could not be read: ${messageOf(error)}]`;
    return { text, isUnread: true };
  }
}

/** Of a forward, the messages in it too. */
const requestMessages = (client: LarkRestClient, messageId: string, pageToken?: string) =>
  client.request<{ items: StoredMessage[]; has_more: boolean; page_token: string }>({
    method: 'GET',
    url: `/open-apis/im/v1/messages/${segment(messageId)}`,
    params: {
      user_id_type: 'open_id',
      card_msg_content_type: 'raw_card_content',
      page_size: 50,
      page_token: pageToken,
    },
  });

/** When a task is due, or an event begins and ends. */
function collectTimes(content: Content): Record<string, string> {
  const times = Object.entries(content).filter(([name]) => /^(due|start|end)_time$/.test(name));
  return Object.fromEntries(times.map(([name, value]) => [name, showTime(Number(value))]));
}

/** Of epoch milliseconds. Empty if there is none. */
const showTime = (time: number) => (time > 0 ? new Date(time).toString().slice(0, 21) : '');

/** The readable texts of a card, a task, a poll and the like. */
function collectLabels(value: unknown, key = ''): string[] {
  const isLabel = ['title', 'text', 'content', 'summary', 'topic', 'options'].includes(key);
  if (isText(value)) return isLabel ? [value] : [];
  if (Array.isArray(value)) return value.flatMap((item) => collectLabels(item, key));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, item]) =>
    collectLabels(name === 'json_card' ? parseContent(textOf(item)) : item, name),
  );
}

function tag(name: string, attributes: Record<string, string>): string {
  const pairs = Object.entries(attributes).filter(([, value]) => value);
  return `<${name}${pairs.map(([key, value]) => ` ${key}="${escapeHtml(value)}"`).join('')}/>`;
}

const parseContent = (json = ''): Content => recordOf(parseJson(json));

const textOf = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';
