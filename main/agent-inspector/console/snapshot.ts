// A read-only summary of the agent's state. A source that can't be read only marks its own section.
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { createTranslator, defineTexts, type Locale } from '../../../contracts/texts/translator.ts';
import { buildAiSummary, type LlmConfig } from './ai.ts';
import { buildAppsSummary } from './apps.ts';
import { buildCoreFilesSummary, type CoreFilePaths } from './core-files.ts';
import { buildMemorySummary } from './memory.ts';
import { buildSchedulesSummary } from './schedules.ts';
import { buildSkillsSummary } from './skills.ts';
import { buildUsageStats } from './usage.ts';
import { MAX_ITEMS_PER_SECTION, sum } from './values.ts';

const texts = defineTexts({
  noModel: {
    en: 'The agent is not running, or has no API key',
    zh: 'KivoAgent 当前未启动或未配置 API key',
  },
  noSkills: { en: 'You have added no skills', zh: '未发现用户 skills 文件' },
  noMemory: {
    en: "The agent's memory is missing or cannot be read now",
    zh: 'memory-agent 数据库不存在或暂不可读',
  },
  noSchedules: {
    en: 'The schedules are missing or cannot be read now',
    zh: 'cron 数据库不存在或暂不可读',
  },
  noUsage: { en: 'The usage records cannot be read now', zh: 'KivoAgent 实验日志暂不可读' },
  memoryUnread: {
    en: "The agent's memory cannot be read now; the other sections are complete.",
    zh: 'memory-agent 数据库暂不可读；其他区块仍为真实宿主数据。',
  },
  schedulesUnread: {
    en: 'The schedules cannot be read now; the other sections are complete.',
    zh: '定时任务数据库暂不可读；其他区块仍为真实宿主数据。',
  },
  filesUnread: {
    en: 'Some core files cannot be read now; the other sections are complete.',
    zh: '部分核心文件暂不可读；其他区块仍为真实宿主数据。',
  },
});

interface ConsoleSnapshotInput extends CoreFilePaths {
  locale: Locale;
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
  const { locale } = input;
  const t = createTranslator({ texts }, () => locale);
  const generatedAt = new Date().toISOString();
  const ai = buildAiSummary(input.llmConfig, input.storedLlmConfig, locale);
  const apps = buildAppsSummary(input.apps);
  const skills = buildSkillsSummary(input.skillsDir, locale);
  const memory = buildMemorySummary(input.memoryDbPath, locale);
  const schedules = buildSchedulesSummary(input.cronDbPath);
  const coreFiles = buildCoreFilesSummary(input, locale);
  const usage = buildUsageStats(input.usageLedgerDir);
  const { configured, providerLabel, modelLabel } = ai.current;
  const allSkills = [...skills.userSkills, ...skills.systemSkills];
  return {
    schemaVersion: 1,
    generatedAt,
    sections: {
      overview: available,
      ai: statusOf(configured, t('texts.noModel')),
      skills: statusOf(skills.userSkills.length > 0, t('texts.noSkills')),
      apps: available,
      memory: statusOf(memory.available, t('texts.noMemory')),
      schedules: statusOf(schedules.available, t('texts.noSchedules')),
      usage: statusOf(usage.available, t('texts.noUsage')),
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
      ...warnUnless(memory.available, 'MEMORY_DB_UNAVAILABLE', t('texts.memoryUnread')),
      ...warnUnless(schedules.available, 'CRON_DB_UNAVAILABLE', t('texts.schedulesUnread')),
      ...warnUnless(coreFiles.available, 'CORE_FILES_PARTIAL', t('texts.filesUnread')),
    ],
    limits: { truncated: false, maxItemsPerSection: MAX_ITEMS_PER_SECTION },
  };
}

const available = { status: 'available' };

const statusOf = (isAvailable: boolean, reason: string) =>
  isAvailable ? available : { status: 'partial', reason };

const warnUnless = (isAvailable: boolean, code: string, message: string) =>
  isAvailable ? [] : [{ code, message }];
