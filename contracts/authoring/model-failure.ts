// What keeps a model from answering, in the user's words.
import { createTranslator, defineTexts, type Locale } from '../texts/translator.ts';

const texts = defineTexts({
  refusedKey: {
    en: 'The model service refuses the API key. Check the key in the settings.',
    zh: '模型服务不接受这个 API Key，请在设置中检查。',
  },
  spent: {
    en: 'The credit with the model service is used up.',
    zh: '模型服务的额度已经用完。',
  },
  busy: {
    en: 'The model service takes no more requests at the moment. Try again in a few minutes.',
    zh: '模型服务现在请求太多，请过几分钟再试。',
  },
  tooLong: {
    en: 'The work has become too long for this model. Ask for smaller steps, or choose another model.',
    zh: '内容已超出这个模型能处理的长度，请把需求拆小一些，或换一个模型。',
  },
  unknownModel: {
    en: 'The model service does not know this model. Choose another one in the settings.',
    zh: '模型服务没有这个模型，请在设置中换一个。',
  },
  unreachable: {
    en: 'The model service cannot be reached. Check your internet connection, then try again.',
    zh: '连不上模型服务，请检查网络后再试。',
  },
  unstable: {
    en: 'The model service is having problems. Try again later, or choose another model.',
    zh: '模型服务出了问题，请稍后再试，或换一个模型。',
  },
});

type Cause = keyof typeof texts;

/** Of the built-in agent. An outside one has only its message. */
const causesByCode: Record<string, Cause> = {
  authentication_error: 'refusedKey',
  QUOTA_EXCEEDED: 'spent',
  rate_limit_error: 'busy',
  context_length_exceeded: 'tooLong',
  upstream_timeout: 'unreachable',
  api_connection_error: 'unreachable',
  service_unavailable: 'unstable',
  upstream_error: 'unstable',
};

/** Before the codes, which don't tell these apart. */
const certainTexts: [RegExp, Cause][] = [
  [/insufficient.?(?:quota|balance|credit)|billing|credit balance|payment required/i, 'spent'],
  [/model\b.{0,80}\b(?:not found|does not exist|not exist|unknown|not supported)/i, 'unknownModel'],
];

const likelyTexts: [RegExp, Cause][] = [
  [/invalid.{0,10}api.?key|unauthori[sz]ed|authentication|status 40[13]\b/i, 'refusedKey'],
  [/rate.?limit|too many requests|overloaded|status 429\b/i, 'busy'],
  [/prompt is too long|context.?(?:length|window)/i, 'tooLong'],
  [
    /fetch failed|connection (?:to|error|refused)|econn|enotfound|eai_again|socket hang/i,
    'unreachable',
  ],
  [/upstream|bad gateway|service unavailable|internal server error|status 5\d\d\b/i, 'unstable'],
];

const findCause = (message: string, code = ''): Cause | undefined => {
  const match = (list: [RegExp, Cause][]) => list.find(([pattern]) => pattern.test(message))?.[1];
  return match(certainTexts) ?? causesByCode[code] ?? match(likelyTexts);
};

/** Undefined if the failure has another cause. */
export function explainModelFailure(
  message: string,
  code: string | undefined,
  locale: Locale,
): string | undefined {
  const cause = findCause(message, code);
  return cause && createTranslator({ texts }, () => locale)(`texts.${cause}`);
}

/** Whether a retry waits for the network rather than for a busy service. */
export const isConnectionFailure = (message: string, code?: string): boolean =>
  findCause(message, code) === 'unreachable';
