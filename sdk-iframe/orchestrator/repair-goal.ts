// Turns a failed install or self-test into a goal for the agent.
import { buildQuestion } from '../../contracts/self-test/texts.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

const hints: [RegExp, (failure: string) => Record<Locale, string>][] = [
  [
    /SyntaxError|Invalid or unexpected token|Unexpected (?:token|end of input|identifier|string)/i,
    () => ({
      en: 'A script has a syntax error. The most common cause is a literal </script> in a string of an inline script: escape or split it.',
      zh: '脚本有语法错误。最常见的原因是内联脚本的字符串里有字面的 </script>：把它转义或拆开。',
    }),
  ],
  [
    /ReferenceError/i,
    (failure) => {
      const [, name] = /ReferenceError: (\S+) is not defined/.exec(failure) ?? [];
      return {
        en: `${name ?? 'A variable or function'} is not defined. Check its spelling and scope, and the order in which the scripts load.`,
        zh: `引用错误：${name ?? '某个变量或函数'} 没有定义。检查拼写、作用域和脚本的加载顺序。`,
      };
    },
  ],
  [
    /TypeError/i,
    () => ({
      en: 'A type error: while loading, the page reads a property of nothing, or calls what is no function.',
      zh: '类型错误：加载时读取了空值的属性，或者调用了不是函数的东西。',
    }),
  ],
  [
    /capability|undeclared|not declared|host\.store|readSync|writeSync|kivostrell\.extension|BQ_API_/i,
    () => ({
      en: 'A capability is not declared, or a platform call is wrong. Use only members of window.kivostrell that exist, the storage API in place of host.store, and asynchronous database calls in place of synchronous ones. Declare every capability that is used in manifest.json.',
      zh: '能力未声明或平台 API 用错了：只用真实存在的 window.kivostrell API；用 storage API 代替 host.store；用异步的数据库调用代替同步读写；用到的每项能力都要在 manifest.json 里声明。',
    }),
  ],
  [
    /\bR\d+|reserved|external (?:script|asset)/i,
    () => ({
      en: 'The sandbox check has found serious problems: rename top-level globals that take a reserved name, with all their uses, and put external scripts and styles into the app.',
      zh: '沙箱校验有严重问题：给占用保留名的顶层全局变量改名（连同所有引用），把外部脚本和样式内联。',
    }),
  ],
  [
    /真实产物|静默失败|没有产生|核心操作|核心流程|product|artifact|no output file/i,
    () => ({
      en: 'The main action has produced no real file. Follow it from reading the data to writing the result with the platform’s file API, with .kivostrell-authoring-context.json and the platform’s guides at hand.',
      zh: '核心操作没有产生真实文件：按 .kivostrell-authoring-context.json 和平台文档，从获取数据一直查到用平台的写文件 API 写出结果。',
    }),
  ],
];

const texts = defineTexts({
  failed: {
    en: 'The app was written and handed to the desktop for installing, but has failed its self-test in the real sandbox.',
    zh: '应用已经写好并交给宿主安装，但没有通过真实沙箱里的自测。',
  },
  report: { en: 'What the self-test reports:', zh: '宿主自测报错/现象原文：' },
  mustEdit: {
    en: 'This is a repair, not an investigation: change the app’s files (index.html, manifest.json and others) with the writing and editing tools. A diagnosis alone, or a run that changes no file, counts as a failure.',
    zh: '这是修复任务，不是调查任务：必须用写入和编辑工具修改应用的文件（index.html、manifest.json 等）。只给诊断、只运行排查命令或者 filesChanged 为空，都算任务失败。',
  },
  smallest: {
    en: 'Make the smallest change that works. Keep all other behaviour and the user’s wishes as they are: no rewrite, no feature removed, nothing added.',
    zh: '要求：只做必要的最小改动；其他行为和用户的需求保持不变；不要重写，不要删功能，不要加额外的东西。',
  },
  anyHint: {
    en: 'Fix the reported errors, so that the app passes its self-test in the real sandbox.',
    zh: '修复上面报告的错误，让应用通过真实沙箱的自测。',
  },
  request: { en: 'The user’s request was:', zh: '用户的请求是：' },
  next: {
    en: 'The desktop then packs and installs the app again, and repeats the main action with real sample input. This time it must have a visible result. An app that is meant to produce a file must have a real one in its storage.',
    zh: '改完后宿主会重新打包、安装，并用真实的示例输入再跑一遍核心流程。这一次必须产生可见的结果（应用本该产出文件时，它的存储里要有真实的文件）。',
  },
});

const translatorFor = (locale: Locale) => createTranslator({ repair: texts }, () => locale);

export function buildInstallRepairGoal(failure: string, locale: Locale): string {
  const t = translatorFor(locale);
  const matching = hints.filter(([pattern]) => pattern.test(failure));
  const advice = matching.map(([, describe]) => describe(failure)[locale]);
  if (advice.length === 0) advice.push(t('repair.anyHint'));
  return [
    t('repair.failed'),
    t('repair.report'),
    ...['"""', failure.slice(-1500), '"""'],
    t('repair.mustEdit'),
    t('repair.smallest'),
    ...advice.map((hint) => `- ${hint}`),
    t('repair.next'),
  ].join('\n');
}

/**
 * The certain errors first, then what only the app's author can judge. The agent that gets it has not
 * seen the user's request.
 */
export function buildRepairGoal(
  { failure, points, request }: { failure: string | undefined; points: string[]; request: string },
  locale: Locale,
): string {
  const repair = failure && buildInstallRepairGoal(failure, locale);
  const quote = [translatorFor(locale)('repair.request'), '"""', request, '"""'].join('\n');
  return [repair, buildQuestion(points, locale), quote].filter(Boolean).join('\n\n');
}
