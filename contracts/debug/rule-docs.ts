// The documents that explain the rules which debug results name.

export interface DocOptions {
  ruleId: string;
  level?: 'excerpt' | 'full';
  locale?: 'zh-CN' | 'en-US';
  /** The `nextPage` of an earlier reply. */
  page?: string;
}

export interface DocResult {
  ok: true;
  ruleId: string;
  level: 'excerpt' | 'full';
  content: string;
  version: string;
  etag: string;
  nextPage?: string;
}

export interface DocError {
  ok: false;
  errorCode: 'DOC_RULE_NOT_FOUND' | 'DOC_LEVEL_UNKNOWN';
  msg: string;
  knownRuleIds?: string[];
}
