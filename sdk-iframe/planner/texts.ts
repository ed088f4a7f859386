// The planner's prompts, and the wording of a plan that is derived from the request alone.
import type { AuthoringPlan, PlanOp } from '../../contracts/authoring/plan.ts';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

export interface PlanPromptInput {
  op: PlanOp;
  prompt: string;
  feedback?: string | undefined;
  previousPlan?: AuthoringPlan | null | undefined;
  branchBaseAt?: string | null | undefined;
}

/** What a plan says where the model said nothing. */
interface PlanTexts {
  notice: string;
  titles: Record<PlanOp, string>;
  /** Followed by the request. */
  summary: string;
  emptyRequest: string;
  steps: Record<PlanOp, string[]>;
  risks: Record<'always' | 'network' | 'process', string>;
}

const schema = `{
  "title": "简短的方案标题",
  "summary": "一两句话说明要做成什么",
  "steps": ["具体、可验证的步骤"],
  "risks": ["需要用户知道的风险，没有则留空"],
  "capabilityPlan": {
    "manifestCapabilities": ["storage"],
    "sharedLibs": [],
    "dependencies": [],
    "python": { "required": false },
    "daemon": { "required": false },
    "hostProcess": { "required": false },
    "evidenceChecks": ["runtime_probe", "runtime_snapshot", "sandbox_interact"]
  }
}`;

const rules = `你是 KivoStrell 应用的方案规划器。KivoStrell 应用是由 root index.html、manifest.json 和 icons/icon.svg 组成的小型网页应用。现在只制定方案，不写文件；用户批准后才会执行。
只输出一个 JSON 对象，不要解释。steps 最多 5 项。文字使用用户需求所用的语言。格式：
${schema}

能力规则：
- CapabilityPlan 只描述应用运行期能力。列出的每一项都必须由交付的应用声明，否则交付会失败，所以不要列出用不到的项。
- 不要因为方案步骤出现“写 branch / promote main / refork branch / deliver / install / evidence”就声明文件能力，这些是平台的步骤。
- 运行数据/业务数据默认需要 storage；即使不联网，需要跨刷新保存的本地数据仍要声明 storage。只有纯展示的应用可以省略。
- 常用能力：storage、filesystem（打开用户选择的文件；读写应用自己的文件不需要能力）、host.network.fetch（访问网络）、host.process.spawn（启动本机程序）。
- sharedLibs 只能从这些库中选：${Object.keys(SHARED_LIBRARY_REGISTRY).join('、')}。应用不能加载 npm 包，dependencies 留空。
- 只描述应用要做的事，不要列举它不需要的能力或技术。`;

export function buildAuthoringPlanOnlyPrompt(input: PlanPromptInput): string {
  const { op, prompt, feedback, previousPlan, branchBaseAt } = input;
  const task =
    op === 'edit'
      ? `任务：修改已有应用。可以先读取工作区里相关的文件。branchBaseAt: ${branchBaseAt || '-'}`
      : '任务：创建新应用。不需要读取任何文件。';
  return [
    rules,
    task,
    `用户需求:\n${prompt}`,
    previousPlan && `上一版方案（请给出完整的新版本）:\n${describePlan(previousPlan)}`,
    feedback && `用户反馈:\n${feedback}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const describePlan = ({ title, summary, steps, risks, capabilityPlan }: AuthoringPlan) =>
  JSON.stringify({ title, summary, steps, risks, capabilityPlan });

export const buildJsonRepairPrompt = (request: string, answer: string): string =>
  [
    '上一轮 planner 没有输出可解析 JSON。请只把下面内容改写成符合 schema 的严格 JSON，不要解释。',
    '必须包含 title, summary, steps, risks, capabilityPlan。',
    'steps 最多 5 项；capabilityPlan.evidenceChecks 至少包含 runtime_probe, runtime_snapshot, sandbox_interact。',
    'CapabilityPlan 只描述应用运行期 manifest/handlers 能力；不要把写 branch、promote main、refork branch、deliver/install/evidence 写入算作 fs.appWrite。',
    '凡应用会产生运行数据或业务数据，manifestCapabilities 必须包含 storage；只有纯展示/明确 stateless 且不保存最近输入、任务状态、历史、配置、结果记录时才可省略。',
    '',
    '原始需求:',
    request,
    '',
    '上一轮输出:',
    answer.slice(0, 6000),
  ].join('\n');

export const FALLBACK_PLANS: Record<Locale, PlanTexts> = {
  en: {
    notice: 'Made a cautious plan from your request.',
    titles: { edit: 'Plan for changing the app', create: 'Plan for creating the app' },
    summary:
      'The model wrote no plan that could be read, so this cautious plan follows from your request alone. The request: ',
    emptyRequest: 'Finish the app as asked in this message.',
    steps: {
      edit: [
        "Read the app's page and main state, and compare them with the request.",
        'Make the smallest change to the page, its controls and its logic, on the branch copy.',
        'Add the missing error messages, empty states and handling of refused permissions and network errors.',
        'Test the main path with runtime_probe, runtime_snapshot and sandbox_interact.',
        'Install the update so that it can be undone.',
      ],
      create: [
        'Create a single-page app with clear input, progress, result and error states.',
        'Write the main logic that the request asks for, without any approach that it rules out.',
        'Declare the capabilities that the app needs when it runs.',
        'Show failures, empty results, missing permissions and network errors.',
        'Test the main path with runtime_probe, runtime_snapshot and sandbox_interact, then install the app.',
      ],
    },
    risks: {
      always:
        'This plan was not made by the model, so the details of the request are checked before writing.',
      network:
        'The website or API may limit access from other sites, automated access, logins or downloads.',
      process: 'If the app has to start programs, they must be available and declared.',
    },
  },
  zh: {
    notice: '已基于需求生成保守执行方案。',
    titles: { edit: '应用修改执行方案', create: '应用创建执行方案' },
    summary:
      '模型在方案阶段长时间没有输出可解析正文，系统基于用户原始需求生成保守执行方案。需求摘要：',
    emptyRequest: '按用户本轮需求完成应用。',
    steps: {
      edit: [
        '读取现有应用入口和关键状态，确认当前实现与用户需求的差异。',
        '在 branch 工作区内最小范围修改界面、交互和运行时逻辑。',
        '补齐必要的错误提示、空状态和权限/网络失败处理。',
        '运行 runtime_probe、runtime_snapshot 和 sandbox_interact 验证主要路径。',
        '通过交付流程安装更新，保留可回退记录。',
      ],
      create: [
        '创建单页应用骨架，提供清晰的输入、执行、结果和错误状态。',
        '实现用户需求中的核心业务逻辑，并避免使用用户明确排除的方案。',
        '按运行时实际需要声明 manifest 能力和宿主桥接能力。',
        '补齐失败、空结果、权限缺失和网络异常的可见反馈。',
        '运行 runtime_probe、runtime_snapshot 和 sandbox_interact 验证主要路径后交付。',
      ],
    },
    risks: {
      always: '该方案由系统兜底生成，执行阶段需要先核对需求细节再写入。',
      network: '目标网站或接口可能存在跨域、反爬、鉴权或下载限制。',
      process: '如需宿主进程能力，执行阶段必须验证工具可用性和权限声明。',
    },
  },
};
