// Constants shared by the shell and the engine: operations, ids, tool labels.
import type { LLMContentBlock } from '@kivostrell/kivoagent';

export type KivoAgentOp = 'create' | 'update' | 'convert' | 'debug' | 'monitor' | 'chat';

/** The app id of runs that concern no app; the main chat's sessions live under it too. */
export const MAIN_CHAT_APP_ID = 'main-chat';

/** Names the shell page in reports of its own errors. */
export const SHELL_APP_ID = 'desktop-shell';

/** The engine skill that handles each operation. */
export const SKILL_MAP = {
  debug: 'kivostrell-debug',
  monitor: 'kivostrell-monitor',
} as const;

/** One block of a run message: the text first, then its images. */
export type DesktopLLMContentBlock = LLMContentBlock;

/** The tools that read office documents and PDF files, one for each format. */
export const DOCUMENT_TOOLS: readonly string[] = [
  'read_pdf',
  'read_docx',
  'read_xlsx',
  'read_pptx',
];

export const TOOL_DISPLAY_NAMES: Readonly<Record<string, string>> = {
  read_file: '📄 Reading file',
  write_file: '✏️ Writing file',
  edit_file: '📝 Editing file',
  delete_file: '🗑️ Deleting file',
  list_files: '📂 Listing files',
  search_files: '🔍 Searching files',
  web_search: '🌐 Searching web',
  fetch_url: '🌐 Fetching URL',
  navigate: '🌐 Navigating',
  screenshot: '📸 Taking screenshot',
  read_page: '📖 Reading page',
  evaluate: '⚡ Evaluating JS',
  exec: '💻 Running command',
  check_syntax: '🔧 Checking syntax',
  read_pdf: '📕 Reading PDF',
  read_docx: '📘 Reading Word',
  read_xlsx: '📗 Reading Excel',
  read_pptx: '📙 Reading PowerPoint',
  write_pdf: '📕 Writing PDF',
  write_docx: '📘 Writing Word',
  write_xlsx: '📗 Writing Excel',
  image_analyze: '🖼️ Analyzing image',
  image_generate: '🎨 Generating image',
  memory_save: '💾 Saving memory',
  memory_search: '🧠 Searching memory',
  read_docs: '📚 Reading docs',
  session_status: '📊 Session status',
};
