import type { CallToolResult } from '@modelcontextprotocol/server';

export const textResult = (text: string): CallToolResult => ({ content: [{ type: 'text', text }] });

/** Screenshots become image blocks: as text, one would fill the model's context. */
export function recordResult(record: object): CallToolResult {
  const images: string[] = [];
  const text = JSON.stringify(record, (name, value) => {
    if (name !== 'base64' || typeof value !== 'string') return value;
    return `attached as image ${images.push(value)}`;
  });
  const mimeTypeOf = (data: string) => (data.startsWith('/9j/') ? 'image/jpeg' : 'image/png');
  return {
    content: [
      { type: 'text', text },
      ...images.map((data) => ({ type: 'image' as const, data, mimeType: mimeTypeOf(data) })),
    ],
  };
}
