// Constants shared by the shell and the engine: operations, ids, tool labels.
import type { LLMContentBlock } from '@kivostrell/kivoagent';
import { defineTexts } from '../texts/translator.ts';

export const KIVOAGENT_OPS = ['create', 'update', 'convert', 'debug', 'monitor', 'chat'] as const;
export type KivoAgentOp = (typeof KIVOAGENT_OPS)[number];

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

/** What the chat calls the steps that the agent takes with its tools. */
export const TOOL_DISPLAY_NAMES = defineTexts({
  read_file: { en: '📄 Reading file', zh: '📄 读取文件' },
  write_file: { en: '✏️ Writing file', zh: '✏️ 写入文件' },
  edit_file: { en: '📝 Editing file', zh: '📝 编辑文件' },
  delete_file: { en: '🗑️ Deleting file', zh: '🗑️ 删除文件' },
  list_files: { en: '📂 Listing files', zh: '📂 列出文件' },
  search_files: { en: '🔍 Searching files', zh: '🔍 搜索文件' },
  web_search: { en: '🌐 Searching web', zh: '🌐 搜索网页' },
  fetch_url: { en: '🌐 Fetching URL', zh: '🌐 获取网址内容' },
  navigate: { en: '🌐 Navigating', zh: '🌐 打开网页' },
  screenshot: { en: '📸 Taking screenshot', zh: '📸 截图' },
  read_page: { en: '📖 Reading page', zh: '📖 读取页面' },
  evaluate: { en: '⚡ Evaluating JS', zh: '⚡ 运行 JS' },
  exec: { en: '💻 Running command', zh: '💻 运行命令' },
  check_syntax: { en: '🔧 Checking syntax', zh: '🔧 检查语法' },
  read_pdf: { en: '📕 Reading PDF', zh: '📕 读取 PDF' },
  read_docx: { en: '📘 Reading Word', zh: '📘 读取 Word' },
  read_xlsx: { en: '📗 Reading Excel', zh: '📗 读取 Excel' },
  read_pptx: { en: '📙 Reading PowerPoint', zh: '📙 读取 PowerPoint' },
  write_pdf: { en: '📕 Writing PDF', zh: '📕 写入 PDF' },
  write_docx: { en: '📘 Writing Word', zh: '📘 写入 Word' },
  write_xlsx: { en: '📗 Writing Excel', zh: '📗 写入 Excel' },
  image_analyze: { en: '🖼️ Analyzing image', zh: '🖼️ 分析图片' },
  image_generate: { en: '🎨 Generating image', zh: '🎨 生成图片' },
  memory_save: { en: '💾 Saving memory', zh: '💾 保存记忆' },
  memory_search: { en: '🧠 Searching memory', zh: '🧠 搜索记忆' },
  memory_forget: { en: '🧠 Forgetting', zh: '🧠 忘记内容' },
  schedule_task: { en: '⏰ Scheduling a task', zh: '⏰ 安排任务' },
  schedule_list: { en: '⏰ Looking at scheduled tasks', zh: '⏰ 查看已安排的任务' },
  schedule_cancel: { en: '⏰ Cancelling a task', zh: '⏰ 取消任务' },
  read_docs: { en: '📚 Reading docs', zh: '📚 查阅文档' },
  session_status: { en: '📊 Session status', zh: '📊 会话状态' },
});
