import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

const executionRules: Record<Locale, string[]> = {
  en: [
    'Carry out the CapabilityPlan before the delivery, and claim nothing as complete until runtime_probe and the sandbox evidence have passed.',
    // The guides teach synonyms such as "database", which the capability gate does not accept.
    'The capabilities of manifest.json contain every entry of capabilityPlan.manifestCapabilities literally, since synonyms do not count, and also those that the app’s calls need, such as network or database.',
    'If capabilityPlan.daemon.required is true, manifest.json also declares the capability host.process.daemon, and the program in its binaries.',
    'Todos: your first action is a call of mcp__kivostrell__authoring_todo_update that marks todo-1 as in_progress. Mark each todo as in_progress before you start it and as completed after it, or as blocked with the evidence. At most one is in_progress at any time, and before the delivery all that you can verify are completed. If the last one depends on the platform’s final runtime or capability evidence, mark it as in_progress: the platform’s verifier closes it with an evidenceRef.',
    'Begin with no explanation, long reasoning or restated plan. The plan is approved, so start with the tools at once.',
  ],
  zh: [
    '执行要求：先兑现 CapabilityPlan，再交付；runtime_probe 和 sandbox evidence 未通过前不能宣布完成。',
    // The guides teach synonyms such as "database", which the capability gate does not accept.
    'manifest.json 的 capabilities 必须逐字包含 capabilityPlan.manifestCapabilities 的每一项，同义的能力名不算；应用的调用所要求的能力（如 network、database）也要一并声明。',
    'capabilityPlan.daemon.required 为 true 时，manifest.json 还要声明能力 host.process.daemon，并在 binaries 里声明该程序。',
    'Todo 要求：第一条 assistant 动作必须调用 mcp__kivostrell__authoring_todo_update 把 todo-1 标记为 in_progress；' +
      '每个 todo 开始前标记 in_progress，完成后标记 completed；受阻时标记 blocked 并写明证据；' +
      '最终交付前，所有你能验证的 todo 都必须是 completed，任何时刻最多一个 todo 处于 in_progress；' +
      '如果最后一个 todo 依赖平台的最终 runtime/capability evidence，先把它标记为 in_progress，通过后由平台 verifier 带 evidenceRef 关闭。',
    '禁止先输出解释性文字、长篇思考或计划复述；批准后就是执行阶段，必须立即用工具推进。',
  ],
};

/** The block that puts an approved plan into the execution prompt. */
export function formatApprovedPlanForPrompt(
  plan: AuthoringPlan | null | undefined,
  locale: Locale = 'zh',
): string {
  if (!plan) return '';
  const todos = plan.todos.map(({ id, title }) => `- ${id}: ${title}`);
  return [
    'Implement the following approved KivoStrell AuthoringPlan.',
    ...(locale === 'zh' ? ['【已批准 AuthoringPlan，执行阶段必须严格按此执行】'] : []),
    `planId: ${plan.planId}`,
    `revision: ${plan.revision}`,
    `operation: ${plan.op}`,
    `summary: ${plan.summary}`,
    `branchBaseAt: ${plan.branchBaseAt || '-'}`,
    'steps:',
    ...plan.steps.map((step, index) => `${index + 1}. ${step}`),
    'todos:',
    ...(todos.length > 0 ? todos : ['- (none)']),
    `capabilityPlan: ${JSON.stringify(plan.capabilityPlan ?? {})}`,
    ...executionRules[locale],
  ].join('\n');
}
