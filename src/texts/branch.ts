import { defineTexts } from '../../contracts/texts/translator.ts';

export const branchTexts = defineTexts({
  main: { en: 'Main', zh: '主应用' },
  branch: { en: 'Branch', zh: '分支应用' },
  noMain: { en: 'No merged main version yet', zh: '尚未合并过，主应用为空' },
  selectBranch: { en: 'Select an unmerged family branch', zh: '选择同族未合并分支' },

  discard: { en: 'Discard', zh: '废弃' },
  merge: { en: 'Merge', zh: '合并' },
  publish: { en: 'Publish', zh: '发布' },
  ignore: { en: 'Ignore', zh: '忽略' },
  aiMerge: { en: 'AI Merge', zh: 'AI合并' },
  discardTooltip: {
    en: 'Discard: discard current changes and start from Main',
    zh: '废弃：废弃当前修改从主应用开始修改',
  },
  mergeTooltip: { en: 'Merge: merge into Main', zh: '合并：合并到主应用' },
  publishTooltip: { en: 'Publish: publish Main to KivoHub', zh: '发布：发布主应用到Kivo集市' },
  ignoreTooltip: { en: 'Ignore this branch', zh: '忽略该分支' },
  aiMergeTooltip: { en: 'Ask AI to merge into the local Branch', zh: '让 AI 合并到本地分支应用' },
  changeWaiting: { en: 'A change is waiting', zh: '有改动待合并' },
  changeWaitingHint: {
    en: 'You see the app without its latest change. Open the editor to try the change, and merge it if you like it.',
    zh: '现在显示的应用还不包含最新的改动。打开修改面板可以试用，满意就合并。',
  },
  changeIsApart: {
    en: 'The app doesn’t have its latest changes yet. They wait to be merged.',
    zh: '应用中还没有最近的改动，它们正等待合并。',
  },
  importIsApart: {
    en: 'You have kept your version of the app. Edit App shows the imported one.',
    zh: '已保留你的版本。点击「修改应用」可查看导入的版本。',
  },
  changeShownHint: {
    en: 'You see the app with its latest change, which has not been merged. Open the editor to merge it or to discard it.',
    zh: '现在显示的应用已包含最新的改动，但还没有合并。打开修改面板可以合并或废弃。',
  },
  nothingToPublish: { en: 'No changes since last publish', zh: '无改动，无需重复发布' },
  firstMerge: { en: 'Publish current branch as Main', zh: '发布当前分支为主应用' },
  identical: { en: 'Main and branch are identical', zh: '主应用和分支应用没有差异' },
  agentBusy: {
    en: 'The model is working. Merge when it has finished.',
    zh: '模型正在处理，完成后再合并',
  },

  confirm: { en: 'Confirm', zh: '确认' },
  cancel: { en: 'Cancel', zh: '取消' },
  working: { en: 'Working...', zh: '处理中...' },
  returnsToMain: {
    en: 'This will return to Main automatically when finished.',
    zh: '完成后会自动回到主应用。',
  },
  mergeTitle: { en: 'Merge into Main?', zh: '合并到主应用？' },
  mergeMessage: {
    en: 'The Branch becomes the stable version of this app.',
    zh: '分支应用将成为此应用的稳定版本。',
  },
  mergeReplacesWork: {
    en: 'The Branch becomes the stable version of this app. It takes the place of your own version in Main, and may lack your changes.',
    zh: '分支应用将成为此应用的稳定版本，并取代主应用中你自己的版本，其中可能缺少你的修改。',
  },
  mergeReplacesVersion: {
    en: 'The Branch becomes the stable version of this app. It began as an older version, so it undoes the update to {version}.',
    zh: '分支应用将成为此应用的稳定版本。它基于较早的版本，因此会撤销 {version} 版的更新。',
  },
  mergeBusy: { en: 'Merging and switching to Main...', zh: '正在合并并切回主应用...' },
  mergeDone: { en: 'Merged into main', zh: '已合并到主应用' },
  mergeFailed: { en: 'Merge failed: {reason}', zh: '合并失败：{reason}' },
  discardTitle: { en: 'Discard the changes?', zh: '废弃当前修改？' },
  discardMessage: {
    en: 'The changes in the Branch are lost, and it starts again from Main. Data that the app has saved stays as it is now.',
    zh: '分支应用中的修改将会丢失，并从主应用重新开始。应用已保存的数据保持现状。',
  },
  discardBusy: {
    en: 'Discarding branch and switching to Main...',
    zh: '正在废弃分支并切回主应用...',
  },
  discardDone: { en: 'Branch reset from main', zh: '已从主应用重置分支' },
  discardFailed: { en: 'Discard failed: {reason}', zh: '废弃失败：{reason}' },
  switchFailed: { en: 'Switch failed: {reason}', zh: '切换失败：{reason}' },
  closeEditor: { en: 'Close the editor', zh: '关闭修改面板' },
  timedOut: {
    en: 'It timed out. Refresh and check the state.',
    zh: '操作超时，请刷新后确认状态。',
  },
  unavailable: { en: 'Desktop branch API is unavailable', zh: '桌面端分支接口不可用' },

  ignoreTitle: { en: 'Ignore this branch?', zh: '忽略该分支？' },
  ignoreMessage: {
    en: 'It leaves the list until its author publishes a newer release.',
    zh: '该分支将从列表中移除，直到作者发布新版本。',
  },
  ignoreBusy: { en: 'Ignoring incoming branch...', zh: '正在忽略待合并分支...' },
  ignoreDone: { en: 'Incoming branch ignored', zh: '已忽略该待合并分支' },
  ignoreFailed: { en: 'Switch failed: {reason}', zh: '切换失败：{reason}' },
  // The word for "fix" makes the chat page start an edit without asking a model what is meant.
  aiMergeRequest: {
    en: 'Confirm merge: merge this branch and fix any conflicts.',
    zh: '确认合并：请合并该分支并修复冲突。',
  },
  mainDirRule: {
    en: 'Main app directory, do not write: {mainDir}',
    zh: '主应用目录(禁止写入): {mainDir}',
  },
  mainRule: { en: 'Do not write to the Main app directory.', zh: '主应用目录禁止写入。' },
  mergeContext: {
    en: `[KivoStrell branch merge context]
The selected incoming network branch is "{label}".
Read-only incoming branch directory: {incomingDir}
Local author branch directory, the only write target: {branchDir}
Your working directory is a copy of that branch and replaces it afterwards, so read and change the branch there.
{main}
Default flow: only compare code/behavior differences and conflicts between the incoming branch and the local author branch. Do not modify files.
Summarize added/changed features, potential conflicts, merge risks, and recommendations, then end by asking the author whether to confirm the merge.
Only if the current user message explicitly confirms the merge, such as "merge", "confirm merge", or "start merging", merge the incoming branch feature/code changes into the local author branch.
When actually merging, modify only branch, never main. If files conflict, read both sides and perform a code-level merge while preserving local branch edits.`,
    zh: `[KivoStrell 分支合并上下文]
用户当前选择了待合并网络分支「{label}」。
候选分支只读目录: {incomingDir}
本地作者分支目录(唯一写入目标): {branchDir}
你的工作目录就是该分支的副本，完成后会写回该分支，请在工作目录里读取和修改。
{main}
默认流程: 先只对比候选分支与本地作者分支的代码/功能差异和冲突，不要修改任何文件。
请给出新增/变更功能、潜在冲突、合并风险和建议，并在回复最后询问作者是否确认合并。
只有当用户当前这条消息明确表示确认合并(例如“合并”“确认合并”“开始合并”)时，才把候选分支相对主应用/本地分支的功能差异合并到本地作者分支目录。
真正合并时只修改 branch，不要修改 main；如果同一文件有冲突，先读取双方内容后做代码级合并，保留本地作者分支已有修改。`,
  },

  readOnly: {
    en: 'Main app is the merged stable preview and cannot be edited.\nSwitch to Branch app if you want to keep editing.',
    zh: '主应用是合并后的稳定预览\n当前不可编辑请切换到「分支应用」',
  },
});
