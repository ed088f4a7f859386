// Why a model provider refuses a request. The providers agree neither on codes nor on statuses, so
// what the status leaves open is read from the response.

export type RefusalCode =
  | 'authentication_error'
  /** The key is known, but its account may not do this. */
  | 'permission_error'
  /** The credit or the quota that was paid for is used up. */
  | 'insufficient_credit'
  | 'rate_limit_error'
  /** The provider does not have this model. */
  | 'model_not_found'
  /** The model cannot call tools. */
  | 'tools_unsupported'
  /** The answer that was asked for is longer than the model can give. */
  | 'output_limit_exceeded'
  | 'context_length_exceeded'
  /** The provider does not accept what the request says. */
  | 'content_refused'
  /** Any other refusal. */
  | 'invalid_request_error'
  | 'service_unavailable'
  | 'api_connection_error';

/** The first that matches decides. */
const patterns: [RegExp, RefusalCode][] = [
  [
    /data.?inspection|inappropriate|content.{0,3}(?:exists.?risk|filter|policy|management|moderation)|moderation|flagged|safety|high risk|usage polic|(?<!case.)sensitive|敏感|违规|不安全/i,
    'content_refused',
  ],
  // A limit for each minute may be called a quota, too.
  [/(?:try again|retry) (?:in|after) [\d.]+/i, 'rate_limit_error'],
  [
    /insufficient.{0,20}(?:quota|balance|credit|fund)|(?:credit|balance|quota)s?\b.{0,20}\b(?:too low|exhausted|exceeded|used up|insufficient|negative)|(?:exceeded|out of|no|used all)\b.{0,20}\b(?:quota|credits?)\b|free (?:tier|quota).{0,40}exhausted|(?:usage|spending|monthly) limit|billing|arrear|good standing|欠费|余额不足|额度.{0,4}(?:用完|用尽|耗尽|不足)/i,
    'insufficient_credit',
  ],
  [
    /(?:account|organi[sz]ation|project)\b.{0,60}\b(?:disabled|deactivated|suspended|banned|terminated)|(?:country|region|territory|location)\b.{0,30}\bnot (?:supported|available)|not available in your|账[户号].{0,10}(?:禁用|冻结|封禁|停用)/i,
    'permission_error',
  ],
  [
    /context.?(?:length|window|size)|(?:prompt|input|request).{0,20}too (?:long|large)|input length|too many tokens|exceeded model token limit|input token count.{0,80}exceeds|超长|超.{0,8}长度|长度.{0,8}超/i,
    'context_length_exceeded',
  ],
  [/rate.?limit|too many requests/i, 'rate_limit_error'],
  [/max\w{0,20}[_ ]tokens/i, 'output_limit_exceeded'],
  [
    /support\w{0,3} (?:for )?(?:tools?|functions?)\b|tools?\b.{0,20}\bnot supported/i,
    'tools_unsupported',
  ],
  [
    /model.?not.?found|model\b.{0,80}\b(?:not found|not exist|unknown|not supported|deprecated|retired|decommissioned)|(?:unknown|invalid|no such|access to|not a valid) model|模型不存在/i,
    'model_not_found',
  ],
  [
    /(?:invalid|incorrect).{0,10}api.?key|api.?key.{0,20}(?:invalid|not valid|expired|revoked)|unauthori[sz]ed|authentication/i,
    'authentication_error',
  ],
  [/overloaded|upstream|bad gateway|service unavailable|internal server/i, 'service_unavailable'],
  [
    /fetch failed|connection (?:to|error|refused)|network error|econn|enotfound|eai_again|socket hang/i,
    'api_connection_error',
  ],
];

const codesByStatus: Record<number, RefusalCode> = {
  401: 'authentication_error',
  403: 'permission_error',
  404: 'model_not_found',
  408: 'service_unavailable',
  413: 'context_length_exceeded',
  429: 'rate_limit_error',
};

/**
 * `text` is the response's body, or what is left of it in an error message. Without a status, the one
 * that the text names counts.
 */
export function readRefusal(text: string, status = statusIn(text)): RefusalCode | undefined {
  if (status === 402) return 'insufficient_credit';
  const found = patterns.find(([pattern]) => pattern.test(text))?.[1];
  if (found) return found;
  if (status < 400)
    return /invalid.?request|bad request/i.test(text) ? 'invalid_request_error' : undefined;
  return codesByStatus[status] ?? (status < 500 ? 'invalid_request_error' : 'service_unavailable');
}

const statusIn = (text: string) =>
  Number(/(?:^|\b(?:status|error|code)\W{0,3})([45]\d\d)\b/i.exec(text)?.[1] ?? 0);
