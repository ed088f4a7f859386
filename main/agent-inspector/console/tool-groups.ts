import { createDefaultTools } from '@kivostrell/kivoagent';
import type { Locale } from '../../../contracts/texts/translator.ts';

/** Abilities that have no fixed tool definition in the engine. */
const extraNames = ['app_tools_dynamic', 'cli_command_line', 'cli_mcp_server'];

/** A tool belongs to every group whose pattern matches its name. */
const TOOL_GROUP_META = [
  {
    id: 'files',
    label: { en: 'Files and code', zh: '文件与代码' },
    summary: {
      en: 'Reads and writes files, searches projects, applies patches, checks syntax and reads the built-in docs.',
      zh: '读写文件、搜索项目、打补丁、检查语法和读取内置说明。',
    },
    names:
      /^((read|write|edit|delete)_file|(list|search)_files|edit_patch_v2|(apply_)?patch|check_syntax|read_docs)$/,
  },
  {
    id: 'web',
    label: { en: 'Web and browser', zh: '网页与浏览器' },
    summary: {
      en: 'Reads web pages and uses a real browser: screenshots, forms, cookies, storage, network requests, mobile emulation and performance.',
      zh: '网页读取、真实浏览器操作、截图、表单、Cookie、存储、网络抓包、移动端模拟和性能观察。',
    },
    names: /^(fetch_url|web_extract|browser_)/,
  },
  {
    id: 'terminal',
    label: { en: 'Commands and status', zh: '电脑命令与运行状态' },
    summary: {
      en: 'Runs commands, manages long-running processes, and shows the current session and what the system can do.',
      zh: '运行电脑命令、管理长任务进程、查看当前会话和系统能力。',
    },
    names: /^(terminal|process|session_status|runtime_context|ask_user)$/,
  },
  {
    id: 'office',
    label: { en: 'Documents, tables and images', zh: '文档、表格与图片' },
    summary: {
      en: 'Reads and writes PDF, Word, Excel and PowerPoint files, and sees and creates images.',
      zh: '读取和生成 PDF、Word、Excel、PowerPoint，也能看图和生成图片。',
    },
    names: /^((read|write)_(pdf|docx|xlsx|pptx)|image|image_generate)$/,
  },
  {
    id: 'memory',
    label: { en: 'Memory and sessions', zh: '记忆与会话' },
    summary: {
      en: 'Saves, searches and corrects memories, and searches earlier sessions and app memories.',
      zh: '保存、搜索、纠正记忆，也能检索历史会话和应用记忆。',
    },
    names: /^(memory_|app_memory_|session_search$)/,
  },
  {
    id: 'scheduler',
    label: { en: 'Schedules and to-dos', zh: '计划任务与待办' },
    summary: {
      en: 'Creates and lists scheduled tasks, and keeps to-do lists.',
      zh: '创建定时任务、查看任务列表、维护待办。',
    },
    names: /^(cron_|todo_)/,
  },
  {
    id: 'app-data',
    label: { en: 'App data', zh: '应用数据' },
    summary: {
      en: 'Lists installed apps and their capabilities, queries their databases, and shows their storage and state.',
      zh: '列出已装应用、读取应用能力、查询数据库、查看存储和界面状态。',
    },
    names: /^app_(list|capabilities|db_query|storage_list|state_read)$/,
  },
  {
    id: 'app-debug',
    label: { en: 'App debugging and review', zh: '应用调试与验收' },
    summary: {
      en: 'Inspects, previews, operates and validates apps, and reports the result. Installed apps can add tools of their own.',
      zh: '检查、预览、模拟操作、页面校验和验收报告；已装应用还能动态暴露自己的应用工具。',
    },
    names: /^(debug_|verifier_report|app_tools_dynamic$)/,
  },
  {
    id: 'agents',
    label: { en: 'Several agents and plan mode', zh: '多 AI 与计划模式' },
    summary: {
      en: 'Gives parts of a task to other agents, follows up or stops them, and can plan without acting.',
      zh: '把复杂任务分给子 AI、继续追问、停止跑偏任务，也能进入只规划不执行的模式。',
    },
    names: /^(spawn_agent|send_message|task_stop|(enter|exit)_plan_mode|set_plan|sketch_layout)$/,
  },
  {
    id: 'skills',
    label: { en: 'Skills', zh: 'Skill 管理' },
    summary: {
      en: "Lists, shows and manages the agent's skills.",
      zh: '列出、查看和管理 KivoAgent skills。',
    },
    names: /^(skills_list|skill_view|skill_manage)$/,
  },
  {
    id: 'cli',
    label: { en: 'Two command-line tools', zh: '两个命令行能力' },
    summary: {
      en: 'The kivoapp command, and kivoapp mcp, which offers what KivoStrell can do to outside agents as MCP tools.',
      zh: '一条是本机 kivoapp 命令行；另一条是 kivoapp mcp，把 KivoStrell 能力作为 MCP 工具给外部 AI 使用。',
    },
    names: /^(cli_|mcp_)/,
  },
];
const otherGroup = {
  id: 'other',
  label: { en: 'Other', zh: '其他能力' },
  summary: { en: 'Tools that belong to no other group.', zh: '源码里已注册，但暂未归类的能力。' },
};

export function buildToolGroups(locale: Locale) {
  const all = [...new Set([...createDefaultTools().map(({ name }) => name), ...extraNames])].sort();
  const groups = TOOL_GROUP_META.map(({ names, ...group }) => ({
    ...group,
    tools: all.filter((name) => names.test(name)),
  }));
  const ungrouped = all.filter((name) => !groups.some(({ tools }) => tools.includes(name)));
  return [...groups, { ...otherGroup, tools: ungrouped }]
    .filter(({ tools }) => tools.length > 0)
    .map(({ label, summary, ...group }) => ({
      ...group,
      label: label[locale],
      summary: summary[locale],
      generatedFrom: 'kivoagent-source',
    }));
}
