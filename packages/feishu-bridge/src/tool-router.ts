// Lets the agent open a Feishu document whose link the user has sent.
import type { LLMToolDefinition, ToolRouter, ToolRouterContext } from '@kivostrell/kivoagent';
import type { LarkClient } from './lark-client.ts';
import { formatLarkError } from './lark-errors.ts';

const MAX_DOCUMENT_LENGTH = 60_000;

const readDocument: LLMToolDefinition = {
  name: 'feishu_read_document',
  description: 'Returns the text of a Feishu/Lark document or wiki page that the bot may read.',
  inputSchema: {
    type: 'object',
    properties: { url: { type: 'string', description: 'A link with /docx/ or /wiki/ in it.' } },
    required: ['url'],
  },
};

/** Apps reach Feishu only through their capabilities, so their agents don't get the tool. */
function isUsersOwnChat({ op, runContext }: ToolRouterContext): boolean {
  const source = (runContext as { source?: unknown } | undefined)?.source;
  return op === 'chat' && (source === 'feishu' || source === 'main-chat');
}

export function createFeishuToolRouter(client: LarkClient): ToolRouter {
  return {
    listTools: (context) => (isUsersOwnChat(context) ? [readDocument] : []),
    async invokeTool({ args }) {
      const url = String((args as { url?: unknown } | null)?.url);
      const [, kind, token] = /\/(docx|wiki)\/(\w+)/.exec(url) ?? [];
      if (!token) return { content: 'This is not the link of a document.', isError: true };
      try {
        const documentId = kind === 'wiki' ? await findWikiDocument(client, token) : token;
        const { content = '' } = await client.request<{ content: string }>({
          method: 'GET',
          url: `/open-apis/docx/v1/documents/${encodeURIComponent(documentId)}/raw_content`,
        });
        const cut = content.length > MAX_DOCUMENT_LENGTH ? '\n[The rest was cut off.]' : '';
        return { content: content.slice(0, MAX_DOCUMENT_LENGTH) + cut };
      } catch (error) {
        return { content: formatLarkError(error), isError: true };
      }
    },
  };
}

async function findWikiDocument(client: LarkClient, token: string): Promise<string> {
  const { node } = await client.request<{ node: { obj_type: string; obj_token: string } }>({
    method: 'GET',
    url: '/open-apis/wiki/v2/spaces/get_node',
    params: { token },
  });
  if (node?.obj_type !== 'docx') throw new Error('This wiki page is not a text document.');
  return node.obj_token;
}
