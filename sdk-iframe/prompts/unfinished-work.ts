// What an agent is told about changes that an earlier run, or this one, could not deliver.
import type { UnfinishedWork } from '../workspace/prepare.ts';

const notes: Record<UnfinishedWork['action'], string> = {
  kept: '工作区里还有上一次没有完成、也没有安装的改动。先看清已经改了什么，再把它做完。',
  replaced:
    '上一次没有完成的改动已经撤销，工作区现在就是已安装的版本。对话里提到的那些改动并不存在，需要的话要重新写。',
};

export const describeUnfinishedWork = (work: UnfinishedWork | undefined): string =>
  work ? `\n\n${notes[work.action]}` : '';

/** `dir` holds the agent's own version of the app. */
export const buildReapplyGoal = (request: string, dir: string): string =>
  [
    '在你修改期间，应用被别人改过了。工作区现在是新的版本，里面还没有你的改动。',
    `你改过的整个版本在 ${dir}，只能读取。把你为用户的请求所做的改动应用到工作区现在的文件上，别人的改动都要保留，不要整个文件照搬。`,
    `用户的请求：${request}`,
  ].join('\n\n');
