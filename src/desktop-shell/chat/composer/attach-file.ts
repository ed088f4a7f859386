// Attaches a file: adds a message for it and uploads a copy to the agent's workspace.
import { MAX_UPLOAD_SIZE } from '../../../../contracts/engine/limits.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { changeLeftChats } from '../../../store/sessions/session-store.ts';
import { readAsBase64 } from '../../data-url.ts';
import { fileDataCache } from '../attachments/file-data-cache.ts';

const mebibyte = 1024 * 1024;

/** Never rejects: a failed upload is reported in the chat, and the file's message stays. */
export async function attachFile(agentId: string, file: File): Promise<void> {
  const { addFileMessage, addMessage } = useChatStore.getState();
  const messageId = addFileMessage(agentId, file);
  fileDataCache.set(messageId, file);
  try {
    await upload(agentId, messageId, file);
  } catch (error) {
    console.warn('[ChatView] File upload to KivoAgent workspace failed:', error);
    const reason = (error instanceof Error && error.message) || 'Unknown error';
    addMessage(agentId, { role: 'assistant', content: `⚠️ File upload failed: ${reason}` });
  }
}

async function upload(agentId: string, messageId: string, file: File): Promise<void> {
  // Check the size first: reading a huge file could exhaust the page's memory.
  if (file.size > MAX_UPLOAD_SIZE) {
    const size = (file.size / mebibyte).toFixed(1);
    throw new Error(`File too large (~${size} MB). Max ${MAX_UPLOAD_SIZE / mebibyte} MB.`);
  }
  const base64 = await readAsBase64(file).catch(() => {
    // Browsers refuse a file that was saved again after it was chosen.
    throw new Error(
      `“${file.name}” is a folder, or has changed since you chose it. Choose it again.`,
    );
  });
  if (!base64) return;
  const response = await desktopAPI()?.kivoagentUploadFile?.(file.name, base64, file.lastModified);
  if (!response) return;
  if (!response.ok) throw new Error(response.error);
  const withPath = (message: ChatMessage): ChatMessage =>
    message.id === messageId && message.attachment
      ? { ...message, attachment: { ...message.attachment, path: response.filePath } }
      : message;
  const { getMessages, setMessages } = useChatStore.getState();
  setMessages(agentId, getMessages(agentId).map(withPath));
  changeLeftChats(withPath);
}
