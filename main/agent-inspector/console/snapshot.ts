// A read-only summary of the agent's state. A source that can't be read only marks its own section.
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { buildAiSummary, type LlmConfig } from './ai.ts';
import { buildAppsSummary } from './apps.ts';
import { buildCoreFilesSummary, type CoreFileRoots } from './core-files.ts';
import { buildMemorySummary } from './memory.ts';
import { buildSchedulesSummary } from './schedules.ts';
import { buildSkillsSummary } from './skills.ts';
import { buildUsageStats } from './usage.ts';
import { MAX_ITEMS_PER_SECTION, sum } from './values.ts';

export interface ConsoleSnapshotInput extends CoreFileRoots {
  llmConfig: LlmConfig | undefined;
  /** Described when no route is active. */
  storedLlmConfig: LlmConfig | undefined;
  apps: readonly ScannedAppEntry[];
  memoryDbPath: string;
  cronDbPath: string;
  skillsDir: string;
  usageLedgerDir: string;
}

export function buildConsoleSnapshot(input: ConsoleSnapshotInput) {
  const generatedAt = new Date().toISOString();
  const ai = buildAiSummary(input.llmConfig, input.storedLlmConfig);
  const apps = buildAppsSummary(input.apps);
  const skills = buildSkillsSummary(input.skillsDir);
  const memory = buildMemorySummary(input.memoryDbPath);
  const schedules = buildSchedulesSummary(input.cronDbPath);
  const coreFiles = buildCoreFilesSummary(input);
  const usage = buildUsageStats(input.usageLedgerDir);
  const { configured, providerLabel, modelLabel } = ai.current;
  const allSkills = [...skills.userSkills, ...skills.systemSkills];
  return {
    schemaVersion: 1,
    generatedAt,
    sections: {
      overview: available,
      ai: statusOf(configured, 'KivoAgent 当前未启动或未配置 API key'),
      skills: statusOf(skills.userSkills.length > 0, '未发现用户 skills 文件'),
      apps: available,
      memory: statusOf(memory.available, 'memory-agent 数据库不存在或暂不可读'),
      schedules: statusOf(schedules.available, 'cron 数据库不存在或暂不可读'),
      usage: statusOf(usage.available, 'KivoAgent 实验日志暂不可读'),
    },
    overview: {
      currentAiLabel: configured ? `${providerLabel} · ${modelLabel}` : null,
      installedAppCount: apps.items.length,
      enabledSkillCount: allSkills.filter(({ enabled }) => enabled).length,
      systemToolCount: sum(skills.toolGroups.map(({ tools }) => tools.length)),
      memoryEntryCount: memory.totalCount,
      memoryTopicCount: memory.topicCount,
      scheduledTaskCount: schedules.totalCount,
      activeScheduledTaskCount: schedules.activeCount,
      sessionCount: usage.sessionCount,
      totalTokensIn: usage.tokensIn,
      totalTokensOut: usage.tokensOut,
      totalLlmCalls: usage.llmCalls,
      totalToolCalls: usage.toolCalls,
      readOnly: true,
    },
    ai,
    skills,
    apps,
    memory,
    schedules,
    coreFiles,
    usage,
    warnings: [
      ...warnUnless(memory.available, 'MEMORY_DB_UNAVAILABLE', 'memory-agent 数据库'),
      ...warnUnless(schedules.available, 'CRON_DB_UNAVAILABLE', '定时任务数据库'),
      ...warnUnless(coreFiles.available, 'CORE_FILES_PARTIAL', '部分核心文件'),
    ],
    limits: { truncated: false, maxItemsPerSection: MAX_ITEMS_PER_SECTION },
  };
}

const available = { status: 'available' };

const statusOf = (isAvailable: boolean, reason: string) =>
  isAvailable ? available : { status: 'partial', reason };

const warnUnless = (isAvailable: boolean, code: string, source: string) =>
  isAvailable ? [] : [{ code, message: `${source}暂不可读；其他区块仍为真实宿主数据。` }];
