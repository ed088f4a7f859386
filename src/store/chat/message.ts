import type { ChatActivity } from '@kivostrell/ui/narrative';
import type { PageElement } from '../../../contracts/authoring/page-messages.ts';
import { commentSafeJson } from '../../../contracts/markers/grammar.ts';
import { trimMarkdown } from './trim-markdown.ts';

export interface ChatMessage {
  id: string;
  role: 'user' | 'assistant';
  /** Prose, or one whole-message marker that the chat view renders as a card. */
  content: string;
  /** Display text of the wall-clock time; never parsed. */
  timestamp: string;
  attachment?: { name: string; size: number; type: string; path?: string };
  /** No agent received this text, so the files before it go with the next one. */
  isUndelivered?: true;
  /** A scheduled task or one from an app. What the user has attached before it goes with their own text. */
  isTask?: true;
  /** No model got this text, or the program ended first. It goes with the next one. */
  awaitsModel?: true;
  /** Addresses in the text that give nothing away: of images that load by themselves, and of links. */
  harmlessAddresses?: string[];
  /** Sent by the agent; held in memory only. */
  files?: ChatFileAttachment[];
  attachments?: AttachmentMeta[];
  badges?: ChatMessageBadges;
  activities?: ChatActivity[];
  source?: string;
  sourceConfidence?: 'high' | 'medium' | 'low';
  sessionId?: string;
  a2aSource?: A2ASource;
}

export interface ChatFileAttachment {
  fileType: 'image' | 'file';
  data: string;
  mimeType: string;
  fileName?: string;
}

export interface AttachmentMeta {
  kind: 'image' | 'file';
  path?: string;
  originalName?: string;
  mediaType?: string;
  size_bytes?: number;
  preview_data_url?: string;
}

type ImageOmittedReason = 'model_text_only' | 'refused' | 'cron_blocked';

export interface ImageOmittedBadge {
  kind: 'image_omitted';
  reason: ImageOmittedReason;
  model: string;
  provider?: string;
  omitted_count: number;
}

interface ChatMessageBadges {
  image_omitted?: ImageOmittedBadge;
  partial?: true;
}

export type A2AStatus =
  | 'pending'
  | 'queued'
  | 'delivered'
  | 'claimed'
  | 'running'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'needs_user_input';

export interface A2ASource {
  appId?: string;
  appName?: string;
  channelId: string;
  correlationId: string;
  messageId: string;
  status: A2AStatus;
  /** Of a request to an app, rather than from one. */
  isOutgoing?: boolean;
}

/** An element of an app page that the user picked, sent with the next message. */
export interface SelectedElementTag extends PageElement {
  id: string;
}

export interface UpdateDiffData {
  appId: string;
  appName: string;
  version: string;
  op: 'create' | 'update';
  /** The app came from a file, so nobody here has just written it. */
  isImport?: boolean;
  /** The user has to merge it before it becomes the app. */
  isWaiting?: boolean;
  oldLineCount: number;
  newLineCount: number;
  added: number;
  removed: number;
  preview: string;
  /** What the desktop has tried in the app, and found to work: the goals of its journeys. */
  tested?: string[];
  /** The goals of earlier journeys that were changed or removed along with the app. */
  changedJourneys?: string[];
}

export type BucketMap = Record<string, ChatMessage[]>;

export const MAIN_CHAT_BUCKET = 'kivoagent-1';
export const editChatAgentId = (appId: string) => `edit:${appId}:${MAIN_CHAT_BUCKET}`;

let messageCount = 0;
export const newMessageId = () => `msg-${Date.now().toString(36)}-${++messageCount}`;
/** The epoch milliseconds encoded in a message id. Undefined for ids of another form. */
export function creationTime(messageId: string): number | undefined {
  const [, time] = /^msg-([0-9a-z]+)-/.exec(messageId) ?? [];
  return time ? Number.parseInt(time, 36) : undefined;
}

export const displayTime = () =>
  new Date().toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

const UPDATE_DIFF_PREFIX = '<!--UPDATE_DIFF:';

/**
 * Streamed text is never appended to a card, and a final text never overwrites one. Only cards begin
 * with a marker, since `asProse` keeps the model's text from doing so.
 */
export const isStructuredAssistantCard = (content?: string): boolean =>
  content?.startsWith('<!--') ?? false;

export function isNonInteractiveKivoAgentMessage(content: string): boolean {
  return /^<!--KIVOAGENT_(ARTIFACT|NARRATION|THOUGHT|TOOL_BATCH):/.test(content);
}

const cacheWarning = /^\s*(?:warning:\s*)?prompt cache break:/i;

export function isPromptCacheWarningOnly(content: string): boolean {
  // Fast path: this runs on every frame of a streaming text, and the first line usually decides.
  if (!cacheWarning.test(content)) return false;
  return content.split('\n').every((line) => !line.trim() || cacheWarning.test(line));
}

export function stripPromptCacheWarningLines(content: string): string {
  const lines = content.split(/\r?\n/).filter((line) => !cacheWarning.test(line));
  return trimMarkdown(lines.join('\n'));
}

/** Messages that are neither shown nor stored. */
export function shouldDropStoredMessage({
  role,
  content,
}: Pick<ChatMessage, 'role' | 'content'>): boolean {
  return (
    role === 'assistant' &&
    (isNonInteractiveKivoAgentMessage(content) || isPromptCacheWarningOnly(content))
  );
}

export const updateDiffContent = (data: unknown) =>
  `${UPDATE_DIFF_PREFIX}${commentSafeJson(data)}-->`;

/** The card's payload, or undefined for another message or a corrupt payload. */
export function readUpdateDiff(content: string): Partial<UpdateDiffData> | undefined {
  if (!content.startsWith(UPDATE_DIFF_PREFIX)) return undefined;
  try {
    const data: unknown = JSON.parse(content.slice(UPDATE_DIFF_PREFIX.length, -'-->'.length));
    return data && typeof data === 'object' ? data : undefined;
  } catch {
    return undefined;
  }
}
