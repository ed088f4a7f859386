// What the page says to the agent on the user's behalf. None of it is shown.
import { defineTexts } from '../../../contracts/texts/translator.ts';

export const promptTexts = defineTexts({
  selection:
    '【选中元素修改约束】\n\n用户这次指的是下面选中的元素。优先做最小 patch：只改相关 selector/附近结构/样式，不重写整页。\n\n如果必须读取 index.html，读一次后下一步必须 Edit/Write；不要继续分析或全文重构。',
  request: '用户要求：{prompt}',
  /** The server strips this wrapper by its two ends. */
  waitForChoice:
    '【用户选择等待约束】用户想先看选项再决定。这一轮不要修改任何文件：用一个 card:ask 给出 2 到 3 个具体选项，然后结束，等待用户选择。\n用户原话：{prompt}',
  executePlan: '按已批准方案执行',
  supplement: '{prompt}\n补充：{text}',
  resumeCreate:
    '{seed}\n\n用户回到这个未完成的新建应用并说「{prompt}」。\n请不要当作普通聊天；从上面的原始需求和当前工作区断点继续创建这个新应用。先检查工作区已有文件，再补齐/修复并交付。',
  chosen: '用户已选择「{label}」。请严格按这个选择继续，并继续完成当前创建或修改。',
  typedAnswer:
    '用户没有点击选项，而是在底部输入了「{prompt}」。请把这句话当作本次选择或自定义补充，严格按它继续当前创建或修改；不要再等待用户，也不要再自行改选其他方案。',
  noAnswer:
    '用户 60 秒内没有选择也没有补充。请你根据当前上下文自行选择最合适的方案继续，不要再等待用户。',
});
