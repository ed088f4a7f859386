// Turns the result of an app's tool into what the model reads.
import { z } from 'zod';
import { imageTypes } from '../images.ts';
import { shorten, type ToolOutput } from './tool.ts';

const maxImages = 4;
/** In base64. A provider refuses a larger image, and with it every later turn of the session. */
const maxImageLength = 5_000_000;

const mcpResult = z.object({
  content: z.array(z.looseObject({ type: z.string() })),
  structuredContent: z.unknown().optional(),
  isError: z.boolean().optional(),
});

/** How a page's handler reports a failure. */
const pageFailure = z.object({ ok: z.literal(false) });

const imageBlock = z.object({
  type: z.literal('image'),
  mimeType: z.enum(imageTypes),
  data: z.string().max(maxImageLength),
});

/** A server answers with MCP content blocks; a page with any value, which is passed on as it is. */
export function readAppResult(result: unknown): ToolOutput {
  const { data } = mcpResult.safeParse(result);
  if (!data) {
    const hasFailed = pageFailure.safeParse(result).success;
    return { content: shorten(toText(result)), ...(hasFailed && { isError: true }) };
  }

  const images: NonNullable<ToolOutput['images']> = [];
  const texts = data.content.map((block) => {
    if (block.type === 'text') return toText(block.text);
    const image = imageBlock.safeParse(block).data;
    if (!image || images.length === maxImages) return JSON.stringify(block, omitBinary);
    images.push({ mediaType: image.mimeType, data: image.data });
    return `[image ${images.length}]`;
  });
  const content = texts.join('\n') || toText(data.structuredContent);
  return { content: shorten(content), isError: data.isError ?? false, images };
}

const toText = (value: unknown) =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? 'Done.');

const omitBinary = (key: string, value: unknown) =>
  (key === 'data' || key === 'blob') && typeof value === 'string' ? '(binary data)' : value;
