// What the user reads when a model refuses, in the words of real providers.
import { afterAll, expect, test } from 'vitest';
import { explainModelFailure } from '../contracts/engine/model-failure.ts';
import { matchKnownError } from '../src/desktop-shell/chat/errors/known-errors.ts';
import { t } from '../src/store/translate.ts';
import { type EngineHome, endOf, only, openEngine } from './engine-home.ts';
import type { ModelTurn } from './model-server.ts';

let home: EngineHome | undefined;
afterAll(() => home?.close());

const refuse = (status: number, message: string, more = {}): ModelTurn => ({
  status,
  body: { error: { message, ...more } },
});

const refusals: [refusal: ModelTurn, cause: RegExp, nextStep: RegExp][] = [
  [refuse(401, 'Incorrect API key provided: sk-ab***yz.'), /valid API key/, /check its key/],
  [refuse(402, 'Insufficient Balance', { code: 'invalid_request_error' }), /used up/, /Top it up/],
  [
    refuse(400, 'Your credit balance is too low to access the API. Please go to Plans & Billing.'),
    /used up/,
    /Top it up/,
  ],
  [
    refuse(429, 'You exceeded your current quota, please check your plan and billing details.'),
    /used up/,
    /Top it up/,
  ],
  [refuse(429, '您的账户已欠费，请充值后重试。', { code: '1113' }), /used up/, /Top it up/],
  [refuse(429, 'Rate limit reached on tokens per min (TPM)'), /no more requests/, /few minutes/],
  [refuse(404, 'The model `large-9` does not exist'), /not know this model/, /another one/],
  [refuse(400, 'Model Not Exist'), /not know this model/, /another one/],
  [refuse(410, 'The model `large-7` has been retired.'), /not know this model/, /another one/],
  [refuse(400, 'max_tokens is too large for this model.'), /answers as long/, /another model/],
  [refuse(404, 'No endpoints found that support tool use.'), /cannot use tools/, /another model/],
  [refuse(400, 'Input data may contain inappropriate content.'), /refuses what/, /other words/],
  [refuse(400, 'Content Exists Risk'), /refuses what/, /other words/],
  [refuse(400, 'This organization has been disabled.'), /denies this account/, /Check the account/],
  [refuse(403, 'Country, region, or territory not supported'), /denies/, /another model/],
  [refuse(403, 'Your account has an overdue balance.'), /denies/, /Check the account/],
  [refuse(400, "This model's maximum context length is 65536 tokens."), /too long/, /smaller/],
  [refuse(529, 'Overloaded', { type: 'overloaded_error' }), /having problems/, /later/],
  [{ status: 502, page: '<html><h1>Bad Gateway</h1></html>' }, /having problems/, /later/],
  [refuse(400, 'Unknown field'), /refuses this request/, /another model/],
];

const nextSentences = [
  'yes, carry on',
  'I have paid now',
  "I've topped up my account, please finish it",
  'and make the header blue too',
  'done, try once more',
  'what happened?',
  '好了，接着做吧',
  '我已经换了一个模型',
  'Where were we?',
  'weiter bitte',
];

test('both chats name the cause and the next step of a refusal, and the next message goes on', async () => {
  let refusal: ModelTurn | undefined;
  home = await openEngine(() => refusal ?? { text: 'Going on.' }, {
    limits: { answerStartMs: 60_000, silenceMs: 60_000, retries: 0 },
  });
  const { say, server } = home;
  for (const [index, [given, cause, nextStep]] of refusals.entries()) {
    refusal = given;
    const events = await say(`Add a list of type ${index}`);
    const [{ error, code } = { error: '', code: undefined }] = only(events, 'error');
    const inMainChat = matchKnownError(error, code);
    const texts = inMainChat ? `${t(inMainChat.title)} ${t(inMainChat.hint)}` : '';
    expect(texts, error).toMatch(cause);
    expect(texts, error).toMatch(nextStep);
    expect(explainModelFailure(error, code, 'en'), error).toBe(texts);
    // "Continue?" is only asked if the same model may accept the same request.
    const isTransient = /no more requests|having problems/.test(texts);
    expect(endOf(events)?.resumable, error).toBe(isTransient);

    refusal = undefined;
    const next = nextSentences[index % nextSentences.length] ?? '';
    expect(endOf(await say(next))).toMatchObject({ finalText: 'Going on.' });
    const sent = JSON.stringify(server.requests.at(-1)?.body.messages);
    expect(sent.includes(`Add a list of type ${index}"`), error).toBe(!/refuses what/.test(texts));
    expect(sent, error).toContain('Add a list of type 0"');
  }
});
