// What a run itself tells the user, beside the agent's narration.
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { unfinishedWorkTexts } from '../workspace/texts.ts';

const run = defineTexts({
  ...unfinishedWorkTexts,
  installing: { en: '· Installing and testing…', zh: '· 安装更新并自测…' },
  testing: {
    en: '· Trying the main interaction in the KivoStrell sandbox…',
    zh: '· 在 KivoStrell 沙箱里实测核心交互…',
  },
  repairing: {
    en: 'The test found a problem. I am fixing it.',
    zh: '自测发现了一个问题，我正在修复。',
  },
  reverted: {
    en: '· That repair made the app worse, so it was reverted',
    zh: '· 这轮修复让应用变得更糟，已回退到修复前的版本',
  },
  reapplying: {
    en: '· The app was changed in the meantime. Applying this change to its new version…',
    zh: '· 应用在这期间被改过了，正在把这次的改动应用到新的版本上…',
  },
  inputWithoutEffect: {
    en: '⚠️ This follow-up led to no change: {text}',
    zh: '⚠️ 这条补充要求没有带来改动：{text}',
  },
  created: {
    en: 'The app is installed and has passed its test.',
    zh: '应用已安装，并通过了自测。',
  },
  edited: {
    en: 'The change is on the branch copy and has passed its test. Merge it if you like it.',
    zh: '改动已装到分支副本，并通过了自测。满意的话可以合并到主版本。',
  },
  createdUnproven: {
    en: 'The app is installed and shows no errors, but no test has shown that it does all that it is for.',
    zh: '应用已安装，没有发现错误，但自测还不能证明它的功能都可用。',
  },
  editedUnproven: {
    en: 'The change is on the branch copy and shows no errors, but no test has shown that the app does all that it is for. Merge it if you like it.',
    zh: '改动已装到分支副本，没有发现错误，但自测还不能证明应用的功能都可用。满意的话可以合并到主版本。',
  },
  restored: {
    en: 'The app is the same as its main copy again, so there is nothing to merge.',
    zh: '应用又和主版本一样了，没有需要合并的内容。',
  },
  asking: {
    en: 'The test found something that may be intended. I am checking it.',
    zh: '自测发现了可能是有意为之的地方，我正在确认。',
  },
  journeysChanged: {
    en: '· Tests that were changed along with the app, or dropped: {goals}',
    zh: '· 随应用一起修改或删除的测试：{goals}',
  },
  notEdited: {
    en: 'No file was changed; the app is as it was.',
    zh: '没有修改任何文件，应用保持原样。',
  },
  notCreated: {
    en: "The app's page was not written, so nothing was created.",
    zh: '应用的页面没有被写出来，所以没有创建任何东西。',
  },
  notPrepared: { en: 'The workspace is not ready: {reason}', zh: '工作区没有准备好：{reason}' },
  agentFailed: {
    en: 'The work was not finished, and nothing was installed.',
    zh: '这次没有完成，也没有安装任何改动。',
  },
  installFailed: { en: 'The app could not be installed.', zh: '应用没能安装。' },
  notInstallable: {
    en: 'The app could not be installed: {reason}',
    zh: '应用没能安装：{reason}',
  },
  testFailed: {
    en: 'The work stays on the branch copy, because it failed its test.',
    zh: '改动已装到分支副本，但没有通过自测，所以没有进入主版本。',
  },
  promotionFailed: {
    en: 'The app shows no errors, but stays on the branch copy: {reason}',
    zh: '没有发现错误，但应用还留在分支副本上，没能设为主版本：{reason}',
  },
  taskDone: { en: 'Done', zh: '完成' },
  taskNotDone: { en: 'Not finished ({state})', zh: '未完成（{state}）' },
  crashed: { en: 'The run failed: {reason}', zh: '运行出错：{reason}' },
  diskFull: {
    en: 'The disk is full. Make room on it first.',
    zh: '磁盘已满，请先腾出磁盘空间。',
  },
  stopped: { en: 'Stopped. {state}', zh: '已停止。{state}' },
  timedOut: {
    en: 'The run reached its time limit and was stopped. {state}',
    zh: '运行超过了时间上限，已停止。{state}',
  },
  nothingInstalled: { en: 'Nothing was installed.', zh: '没有安装任何改动。' },
  maybeInstalled: {
    en: 'The branch copy may hold untested changes; the main copy is untouched.',
    zh: '改动可能已装到分支副本，但没有完成自测；主版本未受影响。',
  },
});

export const createRunTranslator = (locale: Locale) => createTranslator({ run }, () => locale);
export type RunTranslator = ReturnType<typeof createRunTranslator>;
