// What keeps a model from answering, in the user's words, and what to do about it.
import { type RefusalCode, readRefusal } from '@kivostrell/protocol-proxy/refusal';
import { createTranslator, defineTexts, type Locale } from '../texts/translator.ts';

export const modelFailureTexts = defineTexts({
  refusedKey: {
    en: 'The model service needs a valid API key.',
    zh: '模型服务需要有效的 API Key。',
  },
  refusedAccount: {
    en: 'The model service denies this account access.',
    zh: '模型服务拒绝了这个账户的访问。',
  },
  spent: {
    en: 'The credit or quota with the model service is used up.',
    zh: '模型服务的额度已经用完。',
  },
  busy: {
    en: 'The model service takes no more requests at the moment.',
    zh: '模型服务现在请求太多。',
  },
  tooLong: {
    en: 'This is too long for the model.',
    zh: '内容已超出这个模型能处理的长度。',
  },
  answerTooLong: {
    en: 'This model cannot give answers as long as the work needs.',
    zh: '这个模型的单次输出长度不够用。',
  },
  unknownModel: {
    en: 'The model service does not know this model.',
    zh: '模型服务没有这个模型。',
  },
  withoutTools: {
    en: 'This model cannot use tools, so it cannot work on apps.',
    zh: '这个模型不能调用工具，无法制作应用。',
  },
  refusedContent: {
    en: 'The model service refuses what the request says.',
    zh: '模型服务不接受这次请求的内容。',
  },
  withheldAnswer: {
    en: 'The model service withheld the end of the answer.',
    zh: '模型服务没有给出回答的后半部分。',
  },
  refusedRequest: {
    en: 'The model service refuses this request.',
    zh: '模型服务拒绝了这次请求。',
  },
  unreachable: {
    en: 'The model service cannot be reached.',
    zh: '连不上模型服务。',
  },
  unstable: {
    en: 'The model service is having problems.',
    zh: '模型服务出了问题。',
  },
});

type Cause = keyof typeof modelFailureTexts;

export const modelFailureSteps = defineTexts({
  refusedKey: {
    en: 'Connect a model or check its key in the settings.',
    zh: '请在设置中连接模型或检查 API Key。',
  },
  refusedAccount: {
    en: 'Check the account with the service, or choose another model.',
    zh: '请到服务商处检查账户，或换一个模型。',
  },
  spent: {
    en: 'Top it up or choose another model, or wait for the next quota. Then say that you want to go on.',
    zh: '请充值、换一个模型，或等额度恢复，然后说一声“继续”。',
  },
  busy: {
    en: 'Try again in a few minutes. If it stays busy, choose another model.',
    zh: '请过几分钟再试。如果一直很忙，请换一个模型。',
  },
  tooLong: {
    en: 'Ask for smaller steps, or choose another model. If it runs on your computer, give it a longer context there.',
    zh: '请把需求拆小一些，或换一个模型。如果模型在你的电脑上运行，请在那里调大上下文长度。',
  },
  answerTooLong: {
    en: 'Choose another model.',
    zh: '请换一个模型。',
  },
  unknownModel: {
    en: 'Choose another one, or check its name in the settings.',
    zh: '请换一个模型，或在设置中检查模型名称。',
  },
  withoutTools: {
    en: 'Choose another model.',
    zh: '请换一个模型。',
  },
  refusedContent: {
    en: 'Say it in other words, or choose another model.',
    zh: '请换个说法，或换一个模型。',
  },
  withheldAnswer: {
    en: 'Ask for it in other words, or choose another model.',
    zh: '请换个说法再问，或换一个模型。',
  },
  refusedRequest: {
    en: 'Choose another model, or check the settings of this one.',
    zh: '请换一个模型，或检查这个模型的设置。',
  },
  unreachable: {
    en: 'Check your internet connection, or start your local model server, then try again.',
    zh: '请检查网络，或启动本地模型服务器，然后重试。',
  },
  unstable: {
    en: 'Try again later, or choose another model.',
    zh: '请稍后再试，或换一个模型。',
  },
} satisfies Record<Cause, Record<Locale, string>>);

const wait = defineTexts({
  until: {
    en: 'It takes requests again from {time}. To go on now, choose another model.',
    zh: '{time} 之后才能再次请求。想现在继续，请换一个模型。',
  },
});

/** For a service that has named a time, if that is later than the “few minutes” of the usual step. */
export function explainWait(resetAfterSec = 0, locale: Locale): string | undefined {
  if (resetAfterSec <= 5 * 60) return undefined;
  const end = new Date(Date.now() + resetAfterSec * 1000);
  const time = end.toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
  return createTranslator({ wait }, () => locale)('wait.until', { time });
}

const causesByCode: Record<RefusalCode, Cause> & Record<string, Cause> = {
  authentication_error: 'refusedKey',
  permission_error: 'refusedAccount',
  insufficient_credit: 'spent',
  QUOTA_EXCEEDED: 'spent',
  rate_limit_error: 'busy',
  context_length_exceeded: 'tooLong',
  output_limit_exceeded: 'answerTooLong',
  model_not_found: 'unknownModel',
  tools_unsupported: 'withoutTools',
  content_refused: 'refusedContent',
  answer_withheld: 'withheldAnswer',
  invalid_request_error: 'refusedRequest',
  upstream_timeout: 'unreachable',
  api_connection_error: 'unreachable',
  provider_connection_error: 'unreachable',
  service_unavailable: 'unstable',
  upstream_error: 'unstable',
};

/** Our engine gives the code. Of an outside agent, and in older chats, there may be only the message. */
export function findModelFailure(message: string, code = ''): Cause | undefined {
  if (code === 'engine_error') return undefined;
  const known = Object.hasOwn(causesByCode, code) ? code : readRefusal(message);
  return known ? causesByCode[known] : undefined;
}

const catalog = { cause: modelFailureTexts, step: modelFailureSteps };

/** Undefined if the failure has another cause. */
export function explainModelFailure(
  message: string,
  code: string | undefined,
  locale: Locale,
  resetAfterSec?: number,
): string | undefined {
  const cause = findModelFailure(message, code);
  if (!cause) return undefined;
  const t = createTranslator(catalog, () => locale);
  const step = explainWait(resetAfterSec, locale) ?? t(`step.${cause}`);
  return [t(`cause.${cause}`), step].join(locale === 'zh' ? '' : ' ');
}

/** Whether a retry waits for the network rather than for a busy service. */
export const isConnectionFailure = (message: string, code?: string): boolean =>
  findModelFailure(message, code) === 'unreachable';
