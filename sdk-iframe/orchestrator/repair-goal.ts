// Turns a failed install or self-test into a line for the user and a goal for the agent.
import type { RunTranslator } from './texts.ts';

const summaryPatterns = [
  /Uncaught\s+\w*Error.*/i,
  /SyntaxError.*/i,
  /ReferenceError.*/i,
  /TypeError.*/i,
  /pre-install runtime_probe failed.*/i,
  /host_ready.*/i,
  /\bR\d+.*/i,
];

const hints: [RegExp, (failure: string) => string][] = [
  [
    /SyntaxError|Invalid or unexpected token|Unexpected (?:token|end of input|identifier|string)/i,
    () => '脚本有语法错误。最常见的原因是内联脚本的字符串里有字面的 </script>：把它转义或拆开。',
  ],
  [
    /ReferenceError/i,
    (failure) => {
      const [, name] = /ReferenceError: (\S+) is not defined/.exec(failure) ?? [];
      return `引用错误：${name ?? '某个变量或函数'} 没有定义。检查拼写、作用域和脚本的加载顺序。`;
    },
  ],
  [/TypeError/i, () => '类型错误：加载时读取了空值的属性，或者调用了不是函数的东西。'],
  [
    /capability|undeclared|not declared|host\.store|readSync|writeSync|kivostrell\.extension|BQ_API_/i,
    () =>
      '能力未声明或平台 API 用错了：只用真实存在的 window.kivostrell API；用 storage API 代替 host.store；用异步的数据库调用代替同步读写；用到的每项能力都要在 manifest.json 里声明。',
  ],
  [
    /\bR\d+|reserved|external (?:script|asset)/i,
    () =>
      '沙箱校验有严重问题：给占用保留名的顶层全局变量改名（连同所有引用），把外部脚本和样式内联。',
  ],
  [
    /真实产物|静默失败|没有产生|核心操作|核心流程|product|artifact|no output file/i,
    () =>
      '核心操作没有产生真实文件：按 .kivostrell-authoring-context.json 和平台文档，从获取数据一直查到用平台的写文件 API 写出结果。',
  ],
];

export function summarizeInstallFailure(failure: string, t: RunTranslator): string {
  const known = summaryPatterns.map((pattern) => pattern.exec(failure)?.[0]).find(Boolean);
  return (known ?? (failure.trim().split('\n')[0] || t('run.notTested'))).trim().slice(0, 200);
}

export function buildInstallRepairGoal(failure: string): string {
  const matching = hints.filter(([pattern]) => pattern.test(failure));
  const advice = matching.map(([, describe]) => describe(failure));
  if (advice.length === 0) advice.push('修复上面报告的错误，让应用通过真实沙箱的自测。');
  return [
    '应用已经写好并交给宿主安装，但没有通过真实沙箱里的自测。',
    '宿主自测报错/现象原文：',
    '"""',
    failure.slice(-1500),
    '"""',
    '这是修复任务，不是调查任务：必须用写入和编辑工具修改应用的文件（index.html、manifest.json 等）。只给诊断、只运行排查命令或者 filesChanged 为空，都算任务失败。',
    '要求：只做必要的最小改动；其他行为和用户的需求保持不变；不要重写，不要删功能，不要加额外的东西。',
    ...advice.map((hint) => `- ${hint}`),
    '改完后宿主会重新打包、安装，并用真实的示例输入再跑一遍核心流程。这一次必须产生可见的结果（应用本该产出文件时，它的存储里要有真实的文件）。',
  ].join('\n');
}

/** For what a test cannot judge, such as a field that silently refuses the test's own text. */
export function buildQuestionGoal(question: string): string {
  return [
    '应用已安装，自测没有发现确定的错误，但有一处不能判断对错：',
    '"""',
    question.slice(-1500),
    '"""',
    '请对照代码判断：如果这是应用本来的设计，不要修改任何文件，直接结束；如果是错误，只修复这一处，其他保持不变。',
  ].join('\n');
}
