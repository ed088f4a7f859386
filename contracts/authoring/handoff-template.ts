// The create request that is made from a conversation when no model can distil it.
import type { Locale } from '../texts/translator.ts';
import { foldWhitespace } from './request-text.ts';
import type { TranscriptTurn } from './run-request.ts';

const speakerLabel = /^(?:用户|助手|assistant|user)\s*[：:]\s*/i;
const opinionRequest =
  /(?<![，,。.\s])[，,。.\s]*(?:你?有什么建议吗|你怎么看|有什么看法|怎么样|可以吗|行吗)[？?。.\s]*$/;
const confirmation =
  /^(?:(?:是的|对|嗯|好的?|可以的?|那就)?(?:现在|马上)?(?:开始(?:吧|创建|做)?|创建吧?|做吧?|生成|开发|按这个做|直接做)|就这样|确认|确定)$/;

export function fallbackCreateHandoffPrompt(
  prompt: string,
  transcript: readonly TranscriptTurn[],
  locale: Locale = 'zh',
): string {
  const requirements = [...transcript.map(({ text }) => text), prompt]
    .map(cleanLine)
    .filter((line) => line && !confirmation.test(line.replace(/[\s，,。.!！?？]/g, '')));
  const lines = [...new Set(requirements)].slice(-5);
  const material = lines.join('。');
  if (/电话|通话|沟通/.test(material) && /模拟|演练|练习|训练/.test(material)) {
    const template = phoneTrainingPrompt(/ai|AI|角色|扮演|对练|陪练/.test(material));
    return `${template}\n用户的原始需求（与上文不一致时以此为准）：${lines.join('\n')}`;
  }
  const wishes = lines.join('\n') || cleanLine(prompt);
  if (locale !== 'zh') {
    return `Create a Kivo app.\nWhat it should do: ${wishes}\nWork out from this what the app is for, who uses it and where, its core features, how it is operated, and which AI or data it needs. A confirmation at the end is no request, and does not make it a general admin page.`;
  }
  return [
    '请创建一个 Kivo 应用。',
    `应用需求：${wishes}`,
    '请把以上内容整理成明确的应用目标、目标用户或使用场景、核心功能、主要交互流程，以及所需的 AI 或数据能力。',
    '不要把最后一句确认语当成需求本身，也不要把它泛化成无关的管理后台。',
  ].join('\n');
}

const cleanLine = (line: string) =>
  foldWhitespace(line.trim().replace(speakerLabel, '').replace(opinionRequest, ''));

function phoneTrainingPrompt(hasRolePlay: boolean): string {
  const partner = hasRolePlay ? '扮演不同角色' : '模拟对话对象';
  return [
    '请创建一个电话沟通训练类 Kivo 应用。',
    '应用目标：帮助用户练习清晰、自然地打电话，在不同场景中提升表达、倾听和应答能力。',
    '核心方向：电话模拟器 + AI 角色扮演。',
    `核心功能：场景选择、通话目标、AI ${partner}、逐轮通话练习、通话记录、结束后的反馈与改进建议。`,
    '关键交互：选择或输入场景，开始模拟通话，AI 按角色应答，用户继续对话，最后系统总结优点、问题和下次练习的建议。',
    '界面必须服务于这个训练流程，不要做成通用的业务管理系统。',
  ].join('\n');
}
