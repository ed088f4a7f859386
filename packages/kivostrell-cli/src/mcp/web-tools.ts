import type { McpServer } from '@modelcontextprotocol/server';
import { z } from 'zod';
import { textResult } from './results.ts';

const annotations = { readOnlyHint: true, openWorldHint: true };
const pageInput = z.object({
  url: z.string().describe('A public http or https address.'),
  maxChars: z.int().min(1).max(200_000).default(30_000),
});

export function registerWebTools(server: McpServer): void {
  const pageTools = [
    ['fetch_url', 'body', 'Fetches a public URL and returns its body as it is.'],
    ['web_extract', 'text', 'Fetches a public web page and returns its readable text.'],
  ] as const;
  for (const [name, member, description] of pageTools) {
    server.registerTool(
      name,
      { description, inputSchema: pageInput, annotations },
      async ({ url, maxChars }, { mcpReq }) => {
        const { fetchPage } = await import('@kivostrell/coding-agent/fetch-page');
        const page = await fetchPage(url, mcpReq.signal);
        const cut = page[member].length > maxChars ? `\n[cut after ${maxChars} characters]` : '';
        const text = `${page.status} ${page.url}\n\n${page[member].slice(0, maxChars)}${cut}`;
        return { ...textResult(text), isError: page.status >= 400 };
      },
    );
  }
  server.registerTool(
    'web_search',
    {
      description: 'Unavailable: there is no search provider. Use web_extract with a known URL.',
      inputSchema: z.object({ query: z.string() }),
      annotations,
    },
    () => ({
      ...textResult('There is no web search provider. Use web_extract with a URL that you know.'),
      isError: true,
    }),
  );
}
