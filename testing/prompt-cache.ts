// The prompt cache of a provider with explicit marks: a request reads the longest beginning that it
// and an earlier request have marked, and is billed in full for the rest.
import { createHash } from 'node:crypto';
import { tokensOfText } from '@kivostrell/kivoagent/run/compaction';

interface Block {
  cache_control?: object;
  [field: string]: unknown;
}

interface MessagesBody {
  tools?: Block[];
  system?: Block[];
  messages: { role: string; content: string | Block[] }[];
}

export class PromptCache {
  sentTokens = 0;
  /** Input tokens that were not read from the cache. */
  billedTokens = 0;
  readonly #marked = new Set<string>();

  take({ tools = [], system = [], messages }: MessagesBody): void {
    const blocks: Block[] = [
      ...tools,
      ...system,
      ...messages.flatMap(({ content }): Block[] =>
        typeof content === 'string' ? [{ content }] : content,
      ),
    ];
    const beginning = createHash('sha256');
    const marked: string[] = [];
    let sent = 0;
    let cached = 0;
    for (const { cache_control, ...block } of blocks) {
      const text = JSON.stringify(block);
      sent += tokensOfText(text);
      const digest = beginning.update(text).copy().digest('hex');
      // A provider also finds a mark of an earlier request that has moved on since.
      if (this.#marked.has(digest)) cached = sent;
      if (cache_control) marked.push(digest);
    }
    for (const digest of marked) this.#marked.add(digest);
    this.sentTokens += sent;
    this.billedTokens += sent - cached;
  }
}
