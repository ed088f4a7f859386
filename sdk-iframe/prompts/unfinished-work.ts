// What an agent is told about changes that an earlier run, or this one, could not deliver.
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import type { UnfinishedWork } from '../workspace/prepare.ts';

const texts = defineTexts({
  kept: {
    en: 'The workspace still holds changes of the last run, which were neither finished nor installed. See first what was changed: the installed version is in {dir}, which you can only read. Complete the changes together with what the user says now, and take back what they no longer want.',
    zh: '工作区里还有上一次没有完成、也没有安装的改动。先看清已经改了什么：已安装的版本在 {dir}，只能读取。把这些改动和用户现在说的一起做完，用户不再想要的部分改回去。',
  },
  replaced: {
    en: 'The unfinished changes of the last run were undone, and the workspace now holds the installed version. Changes that the conversation mentions do not exist; write them again if they are needed.',
    zh: '上一次没有完成的改动已经撤销，工作区现在就是已安装的版本。对话里提到的那些改动并不存在，需要的话要重新写。',
  },
  overtaken: {
    en: 'The app was changed by somebody else while you worked. The workspace now holds the new version, where your changes may be missing.',
    zh: '在你修改期间，应用被别人改过了。工作区现在是新的版本，里面可能没有你的改动。',
  },
  reapply: {
    en: 'Your own version as a whole is in {dir}, which you can only read. Apply the changes that you made for the user’s request to the files as they are in the workspace now, as far as they are missing there. Keep all changes of others, and copy no whole files.',
    zh: '你改过的整个版本在 {dir}，只能读取。把你为用户的请求所做、而工作区现在的文件里还没有的改动加上去，别人的改动都要保留，不要整个文件照搬。',
  },
  request: { en: 'The user’s request: {request}', zh: '用户的请求：{request}' },
});

const translatorFor = (locale: Locale) => createTranslator({ work: texts }, () => locale);

export const describeUnfinishedWork = (work: UnfinishedWork | undefined, locale: Locale): string =>
  work ? `\n\n${translatorFor(locale)(`work.${work.action}`, work)}` : '';

/** `dir` holds the agent's own version of the app. */
export function buildReapplyGoal(request: string, dir: string, locale: Locale): string {
  const t = translatorFor(locale);
  return [t('work.overtaken'), t('work.reapply', { dir }), t('work.request', { request })].join(
    '\n\n',
  );
}
