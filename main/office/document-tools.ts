// The agent's tools for the Word document that is open in its app.
import type {
  HostOwnedTool,
  HostOwnedToolContext,
  SessionRecord,
} from '@kivostrell/agent-sdk/host';
import { z } from 'zod';
import { messageOf } from '../../contracts/message-of.ts';
import { withFolderLock } from '../app-home/container-lock.ts';
import { reloadCurrentDocument, resolveCurrentDocumentTarget } from './current-document.ts';
import { insertImageIntoDocx } from './docx/insert-image.ts';
import { extractDocxVisibleText } from './docx/read-text.ts';
import { applyDocxTextReplacements } from './docx/replace-text.ts';
import { isXmlText } from './docx/xml.ts';
import { resolveDocumentFile, resolveImageFile } from './tool-paths.ts';

const maxRemainingRuns = 80;
const widthRangeInches = { min: 0.25, max: 7.5 };

const xmlText = z.string().refine(isXmlText, 'must not contain control characters');
const noReplacements = 'replacements must contain at least one { find, replace } item';
const noImagePath = 'imagePath is required';

const readInput = z.object({
  maxChars: z.number().min(0).default(20_000).describe('The most characters of `visibleText`.'),
});

const replaceInput = z.object({
  replacements: z
    .array(z.object({ find: z.string().min(1, 'must not be empty'), replace: xmlText }), {
      error: noReplacements,
    })
    .min(1, noReplacements)
    .refine(
      (list) =>
        Map.groupBy(list, ({ find }) => find)
          .values()
          .every(haveOneOutcome),
      'replacements must not give one find text two different replace texts',
    ),
});

const imageInput = z.strictObject({
  imagePath: z
    .string(noImagePath)
    .min(1, noImagePath)
    .describe('A PNG, JPEG or GIF: absolute, starting with ~/, or as named in an attachment.'),
  anchorText: z.string().default('').describe('Visible text of the paragraph to insert after.'),
  anchorTexts: z.array(z.string()).default([]).describe('Fallback anchors, tried in order.'),
  widthInches: z.number().default(5).describe('The height follows from the aspect ratio.'),
  altText: xmlText.default('').describe('A description that is stored with the image.'),
  align: z.enum(['left', 'center', 'right']).default('center'),
});

const haveOneOutcome = (list: { replace: string }[]) =>
  new Set(list.map(({ replace }) => replace)).size === 1;

interface Call {
  session: SessionRecord;
  context: HostOwnedToolContext;
}

export function createDocumentTools(session: SessionRecord): HostOwnedTool[] {
  const tool = <Input extends z.ZodType>(
    name: string,
    description: string,
    input: Input,
    run: (args: z.output<Input>, call: Call) => Promise<unknown>,
  ): HostOwnedTool => {
    const { $schema, ...inputSchema } = z.toJSONSchema(input, { io: 'input' });
    return {
      def: { name, description, inputSchema },
      async execute(args, context) {
        const parsed = input.safeParse(args ?? {});
        if (!parsed.success) return { ok: false, error: describeIssues(parsed.error) };
        return run(parsed.data, { session, context }).then(
          (data) => ({ ok: true, data }),
          (error) => ({ ok: false, error: messageOf(error) }),
        );
      },
    };
  };
  return [
    tool(
      'getCurrentDocumentText',
      'Reads the visible text of the .docx that is open in the app, one line per run of text.',
      readInput,
      readText,
    ),
    tool(
      'applyCurrentDocumentTextReplacements',
      'Replaces every occurrence of exact texts in the open .docx, keeps the formatting, and reloads the document. A text may span runs, but not paragraphs. `notFound` lists the texts that are not there.',
      replaceInput,
      replaceText,
    ),
    tool(
      'insertImageAfterCurrentDocumentText',
      'Inserts an image into the open .docx after the paragraph with a given text, or at its end. Use it for requests like "put this image after the heading Tips". Do not edit the document XML by hand or run terminal scripts for that.',
      imageInput,
      insertImage,
    ),
  ];
}

async function readText({ maxChars }: z.output<typeof readInput>, { session, context }: Call) {
  const { path } = await resolveCurrentDocumentTarget(session, context);
  const feature = 'current-document reading currently supports';
  const file = await resolveDocumentFile(session.appId, path, { use: 'read', feature });
  return { path, ...(await extractDocxVisibleText(file, maxChars)) };
}

function replaceText({ replacements }: z.output<typeof replaceInput>, call: Call) {
  return editDocument(call, 'format-preserving replacements currently support', async (target) => {
    const changes = await applyDocxTextReplacements(target.file, replacements);
    if (!changes) throw new Error('no requested text was found in the current document');
    const reason = 'KivoAgent applied format-preserving text replacements';
    const reload = await reloadCurrentDocument(call.context, target, reason);
    return { ...changes, reload, verification: await verify(target.file) };
  });
}

async function verify(file: string) {
  const text = await extractDocxVisibleText(file, 0);
  const { cjkRunCount, textRunCount, uniqueRunCount } = text;
  return {
    cjkRunCount,
    remainingCjkTextRuns: text.cjkTextRuns.slice(0, maxRemainingRuns),
    textRunCount,
    uniqueRunCount,
    note:
      cjkRunCount > 0
        ? 'Remaining CJK text is still present. If the user asked to translate or remove all Chinese, continue with another applyCurrentDocumentTextReplacements call using these exact remainingCjkTextRuns.'
        : 'No CJK text remains in the document text runs.',
  };
}

async function insertImage(input: z.output<typeof imageInput>, call: Call) {
  const imagePath = await resolveImageFile(call.session, input.imagePath);
  const { min, max } = widthRangeInches;
  const request = {
    ...input,
    imagePath,
    anchors: [input.anchorText, ...input.anchorTexts].filter((anchor) => anchor.trim()),
    widthInches: Math.min(max, Math.max(min, input.widthInches)),
  };
  const feature = 'current-document image insertion currently supports';
  return editDocument(call, feature, async (target) => {
    const inserted = await insertImageIntoDocx(target.file, request);
    const reason = 'KivoAgent inserted an image into the active document';
    return {
      imagePath,
      ...inserted,
      reload: await reloadCurrentDocument(call.context, target, reason),
      note: 'Image inserted with host current-document tooling. Verify with getCurrentDocumentSnapshot; do not re-edit the raw docx unless this tool returns an error.',
    };
  });
}

/** One edit at a time per file: models call tools in parallel, and the later write would win. */
async function editDocument<Result>(
  { session, context }: Call,
  feature: string,
  edit: (target: { path: string; file: string }) => Promise<Result>,
) {
  const target = await resolveCurrentDocumentTarget(session, context);
  const file = await resolveDocumentFile(session.appId, target.path, { use: 'write', feature });
  return withFolderLock(file, async () => {
    context.signal.throwIfAborted();
    return { ...target, ...(await edit({ path: target.path, file })) };
  });
}

function describeIssues({ issues }: z.ZodError): string {
  return issues
    .slice(0, 5)
    .map(({ path, message }) =>
      message.startsWith(String(path[0])) || path.length === 0
        ? message
        : `${path.join('.')}: ${message}`,
    )
    .join('; ');
}
