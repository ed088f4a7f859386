// The fixed texts that a planned run shows to the user or pushes to its agent.
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { TOOL_REMINDER_HEADING } from '../supervision/texts.ts';
import { unfinishedWorkTexts } from '../workspace/texts.ts';

const run = defineTexts({
  ...unfinishedWorkTexts,
  planNotFound: {
    en: 'The plan to change was not found. Please create a new plan.',
    zh: '找不到要修改的方案，请重新生成方案。',
  },
  planImmutable: {
    en: 'An approved plan cannot be changed. Please create a new plan.',
    zh: '已批准的方案不能静默修改，请重新生成新方案。',
  },
  planRevisionFailed: {
    en: 'The plan could not be changed. Please create a new plan.',
    zh: '方案修改失败，请重新生成方案。',
  },
  planRevising: {
    en: 'Revising the plan as you asked...',
    zh: '正在按你的意见重新生成方案...',
  },
  plannerReasoning: {
    en: 'The model is thinking. If it writes nothing for long, you get a cautious plan...',
    zh: '模型正在推理，若长时间没有正文会自动生成保守方案...',
  },
  planTimedOut: {
    en: 'The plan took too long; the model may still be thinking. Nothing was written or installed. You can try again.',
    zh: '方案生成超时（模型可能仍在推理中），尚未进入写入/交付阶段。可重试，系统会自动等待推理完成。',
  },
  planFailed: {
    en: 'No plan could be made, and nothing was written or installed: {reason}',
    zh: '方案生成失败，尚未进入写入/交付阶段：{reason}',
  },
  planNotExecutable: {
    en: 'This plan has not been approved, was executed already, or belongs to another app. Please create a new plan.',
    zh: '这个方案还没有批准、已经执行过，或不属于当前应用。请重新生成方案。',
  },
  hostNotFound: {
    en: "The model service's address {host} was not found. Check the network and the model settings, then try again.",
    zh: '找不到模型服务的地址 {host}，请检查网络和模型设置后重试。',
  },
  deadline: {
    en: 'The run reached its time limit and was stopped.',
    zh: '创建/编辑运行超过硬截止时间，已停止以避免无限挂起。',
  },
  stalled: {
    en: 'The model read the first files but did not go on to write the app, so the run was stopped. Send your message again to continue from the current workspace.',
    zh: '模型读到了初始文件，但没有继续写入应用。当前创建已停止；你可以再发一次，我会从现有工作区继续完成。',
  },
  retryExhausted: {
    en: 'The app could not be finished: these checks have not passed: {gates}. The run was stopped. Send your message again to continue from the current workspace.',
    zh: '应用收尾反复没有推进，server 仍没看到必要的 delivery gates：{gates}。当前创建已停止；你可以再发一次，我会从现有工作区继续完成。',
  },
  notInstalled: { en: 'The install failed: {reason}', zh: '安装没有成功：{reason}' },
  followUpFailed: {
    en: 'The change that you added failed its install check. Send it again to continue.',
    zh: '你补充的修改没有通过安装检查，你可以再发一次，我会接着改。',
  },
  installMissing: {
    en: 'The app is not in the app library, so the install is incomplete. Restart KivoStrell and try again.',
    zh: '应用没有出现在当前客户端的应用库里，本次安装没有完成。请重启 KivoStrell 后重试。',
  },
  promotionFailed: {
    en: 'The app has passed its {passed}, but could not be made the main copy: {reason}',
    zh: '创建已通过 {passed}，但 promote main/refork branch 失败：{reason}',
  },
  capabilityMismatch: {
    en: 'The app is installed, but differs from the approved plan: {blockers}',
    zh: '应用已安装，但与已批准的方案不符：{blockers}',
  },
  separator: { en: '; ', zh: '；' },

  tooManyTurns: {
    en: 'The app is not ready yet. Send your message again to finish it.',
    zh: '应用还没准备好，你可以再发一次，我会接着把它完成。',
  },
  noAgent: {
    en: 'The model runtime is not available. Update or reinstall KivoStrell, or install the Claude CLI in the settings, then try again.',
    zh: '当前模型运行时不可用。请更新或重新安装 KivoStrell，或在设置里安装 Claude CLI 后重试。',
  },
  missingKey: {
    en: 'The model got no API key. Save the key again in the settings, or switch to a configured model, then try again.',
    zh: '当前模型没有拿到 API Key。请在设置里重新保存密钥，或切到已配置的模型后重试。',
  },
  locked: {
    en: 'The last message is still being finished. The next one waits for it; if that takes too long, stop it and try again.',
    zh: '上一条还在收尾。我会等它释放后继续；如果等太久，可以点停止后重试。',
  },
  failed: {
    en: 'That did not work this time. You can try again.',
    zh: '这次没能继续，你可以再试一次。',
  },
});

export const createPlannedRunTranslator = (locale: Locale) =>
  createTranslator({ run }, () => locale);
export type PlannedRunTranslator = ReturnType<typeof createPlannedRunTranslator>;

export const agentTexts = {
  writeTheApp: [
    TOOL_REMINDER_HEADING,
    '宿主不会生成兜底应用，也不会交付未按用户需求改过的模板。当前 root index.html 仍未写入真实用户需求，delivery gates 仍未通过。',
    '必须基于 User request 修改 root index.html、manifest.json 和 icons/icon.svg；不要从系统示例、历史应用或模板中推断产品类型。',
    '如果本 Claude CLI session 尚未 Read root index.html，先 Read root index.html 一次满足覆盖保护；随后必须立刻 Write/Edit root index.html。写完后停止本轮，宿主会自动安装和自测。',
  ].join('\n'),
  nothingWritten: 'No app file was changed for the request. Write the files with your tools now.',
  compacted: (summary: string) =>
    `${TOOL_REMINDER_HEADING}\n上下文刚被压缩。必须保留 appId、runId、workspace、安装目标和当前用户目标。\n${summary}`,
  remark: (text: string) => `用户在运行中补充的要求，可能还没有完成：\n${text}`,
  continuation: (summary: string, task: string) =>
    `上一个会话的上下文已满，这是它的续跑。工作区里已写好的文件都还在：先查看它们，再完成剩下的工作。\n\n${summary}\n\n${task}`,
};

const SDK_ERRORS = [
  [/maximum number of turns/i, 'run.tooManyTurns'],
  [
    /Claude CLI is not installed|not discoverable|KIVO_CLAUDE_CODE_EXECUTABLE|Native CLI binary|spawn EINVAL/i,
    'run.noAgent',
  ],
  [/missing ANTHROPIC_API_KEY/i, 'run.missingKey'],
  [
    /\b(E_LOCKED|locked)\b|already running|running director session|another lease is active|app is leased/i,
    'run.locked',
  ],
] as const;

/** Never quotes the error, which may hold paths, limits and the names of variables. */
export function formatSdkErrorMessage(error: unknown, t: PlannedRunTranslator): string {
  const message = messageOf(error);
  const known = SDK_ERRORS.find(([pattern]) => pattern.test(message));
  return t(known?.[1] ?? 'run.failed');
}
