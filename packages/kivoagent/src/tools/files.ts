// Reading, searching and changing files. Apps are changed through the host's broker alone.
import { existsSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { z } from 'zod';
import { maySend } from '../files/file-limit.ts';
import type { FileBroker } from '../interface.ts';
import { scopeOf, settle } from './command-questions.ts';
import { judgeProgram } from './command-rules/command-policy.ts';
import { createDocumentTools, isOpenElsewhere } from './documents.ts';
import { listFolder, replaceText, reviseText, searchPath, showFile } from './file-operations.ts';
import { askToChangeApp, askToHandOver } from './leaving.ts';
import { fileLimitOf, mayLeaveFolder, notAllowed } from './limits.ts';
import { locate, mainChatId, mayRead, type Place } from './places.ts';
import { sourceOf, sourceOfNames } from './text-sources.ts';
import {
  defineTool,
  failed,
  inLocale,
  type Parked,
  shorten,
  type ToolCall,
  type ToolOutput,
} from './tool.ts';

const pathRule =
  'Relative paths start in your folder; `apps/<app id>/…` names a file of an app in full.';

/** Resolves the path of a file whose text the agent gets, and notes whose text that is. */
async function open(path: string, call: ToolCall): Promise<Place | Parked | ToolOutput> {
  const place = await locate(path, call);
  const source = sourceOf(place, call);
  call.known.add(source);
  // Whoever wrote a mail or an attachment, it is the user's.
  if (source && (place.app?.appId ?? mainChatId) === mainChatId) call.known.add('files');
  return access(path, call);
}

/** Returns the place that a path names, a permission gate or an error result. */
async function access(path: string, call: ToolCall): Promise<Place | Parked | ToolOutput> {
  const place = await locate(path, call);
  const target = place.absolutePath;
  const purpose = inLocale(
    call.request,
    `It wants something of yours, which can then end up in that chat: ${target}`,
    `它想使用你的以下内容，这些内容之后可能出现在该会话中：${target}`,
  );
  if (!isReallyWithin(call.request.appDir, target) && !(await mayLeaveFolder(call, purpose))) {
    return failed(notAllowed);
  }
  if (mayRead(place, call) || call.isGranted('read_path', target)) return place;
  if (!call.request.canConfirm) {
    return failed(`${target} lies outside the app, and nobody is there to allow it.`);
  }
  const name = basename(target);
  const [title, description] = inLocale(
    call.request,
    [`Read ${name}`, 'The agent wants to read something outside the app’s folder.'],
    [`读取 ${name}`, '智能体想读取应用文件夹之外的内容。'],
  );
  return {
    gate: {
      type: 'permission_request',
      permissionId: call.toolCallId,
      appId: call.request.appId,
      scope: 'read_path',
      risk: 'medium',
      title,
      description,
      targets: [target],
      grantOptions: ['once', 'session', 'always', 'deny'],
    },
  };
}

const isPlace = (opened: Place | Parked | ToolOutput): opened is Place => 'absolutePath' in opened;

const readFileTool = defineTool({
  name: 'read_file',
  description: `Reads a text file or looks at an image. ${pathRule}`,
  phase: 'reading',
  input: z.object({
    path: z.string(),
    offset: z.int().min(1).optional().describe('The first line to read, from 1.'),
    limit: z.int().min(1).optional().describe('How many lines.'),
  }),
  async run({ path, offset, limit }, call) {
    const opened = await open(path, call);
    if (!isPlace(opened)) return opened;
    call.readFiles.add(opened.absolutePath);
    return showFile(opened.absolutePath, path, { offset, limit });
  },
});

const documentTools = createDocumentTools<ToolCall>(async (path, call) => {
  const opened = await open(path, call);
  return isPlace(opened) ? opened.absolutePath : opened;
});

const listFilesTool = defineTool({
  name: 'list_files',
  description: `Lists the files of a folder and of those in it. ${pathRule}`,
  phase: 'reading',
  input: z.object({ path: z.string().default('.') }),
  async run({ path }, call) {
    const place = await access(path, call);
    if (!isPlace(place)) return place;
    const list = await listFolder(place.absolutePath, path, !place.app);
    call.known.add(sourceOfNames(list, place, call));
    return list;
  },
});

const searchFilesTool = defineTool({
  name: 'search_files',
  description: `Finds the lines of text files that match a pattern. ${pathRule}`,
  phase: 'reading',
  input: z.object({
    pattern: z.string().min(1).describe('A regular expression, matched in any letter case.'),
    path: z.string().default('.'),
    files: z.string().optional().describe('Only files like this, for example "**/*.html".'),
  }),
  async run({ pattern, path, files }, call) {
    const opened = await open(path, call);
    if (!isPlace(opened)) return opened;
    const note = (absolutePath: string) => call.known.add(sourceOf({ absolutePath }, call));
    return searchPath(opened.absolutePath, pattern, files, call.signal, note);
  },
});

const writeFileTool = defineTool({
  name: 'write_file',
  description: `Writes a file in your folder or an app's, new or not: the whole of it, or with \`append\` a further part. Files elsewhere are written by a command. ${pathRule}`,
  phase: 'writing',
  input: z.object({
    path: z.string(),
    content: z.string(),
    append: z.boolean().default(false).describe('Keeps the file and adds the content at its end.'),
  }),
  run({ path, content, append }, call) {
    if (!append) return change(path, call, content);
    return change(path, call, ({ absolutePath }) =>
      reviseText(absolutePath, path, [content], (text, added = '') => text + added),
    );
  },
});

const editFileTool = defineTool({
  name: 'edit_file',
  description:
    'Replaces a piece of a file. The old text must stand in the file exactly as given, and only once unless `all` is set.',
  phase: 'editing',
  input: z.object({
    path: z.string(),
    old_text: z.string().min(1),
    new_text: z.string(),
    all: z.boolean().default(false),
  }),
  run: ({ path, old_text, new_text, all }, call) =>
    change(path, call, ({ absolutePath }) =>
      reviseText(absolutePath, path, [old_text, new_text], (text, before = '', after = '') =>
        replaceText(text, before, after, all),
      ),
    ),
});

const deleteFileTool = defineTool({
  name: 'delete_file',
  description: `Deletes a file. ${pathRule}`,
  phase: 'writing',
  input: z.object({ path: z.string() }),
  async run({ path }, call) {
    const place = await writable(path, call);
    if ('content' in place) return place;
    const { appId, relativePath } = place.app;
    const refusal = await askToRemove(path, place.absolutePath, call);
    if (refusal) return refusal;
    return commit(place.broker, appId, async (expectedAppRev) => {
      await place.broker.deleteAppFile({ appId, relativePath, expectedAppRev });
      return `Deleted ${relativePath}.`;
    });
  },
});

const sendFileTool = defineTool({
  name: 'send_file',
  description: 'Hands a file to the user, below your answer.',
  phase: 'writing',
  input: z.object({
    path: z.string(),
    replaces: z
      .string()
      .optional()
      .describe('For a new version of a file that they have from you: the path of their copy.'),
  }),
  async run({ path, replaces }, call) {
    // The agent doesn't read it.
    const found = await access(path, call);
    if (!isPlace(found)) return found;
    const filePath = found.absolutePath;
    const file = statSync(filePath, { throwIfNoEntry: false });
    if (!file?.isFile()) return failed(`There is no file ${path}.`);
    if (!maySend(filePath, fileLimitOf(call)) && !(await maySendOther(filePath, call))) {
      const elsewhere = call.request.hasOtherReaders
        ? ' They can also ask for it in their own chat with you.'
        : '';
      return failed(
        `Not sent: you have read what may come from others, so the user has to approve each file but those that you make in your folder now.${elsewhere}`,
      );
    }
    const refusal = await askToHandOver(filePath, call);
    if (refusal) return refusal;
    const earlierCopy = replaces && (await locate(replaces, call)).absolutePath;
    const wasThere = earlierCopy && existsSync(earlierCopy);
    const copyPath = await copyForUser(filePath, call, earlierCopy);
    call.sentFiles.add(filePath);
    if (copyPath) call.noteOwnWork([copyPath]);
    const sentPath = copyPath ?? filePath;
    // In a messenger, a file needs no number to differ from earlier ones.
    const fileName = basename(call.request.askAtDesktop ? filePath : sentPath);
    const sent = { filePath: sentPath, fileName };
    call.outbox.push(sent);
    call.emit({ type: 'file', ...sent, sizeBytes: file.size });
    const goes = `${sent.fileName} goes to the user with your answer.`;
    if (!copyPath) return goes;
    let earlier = '';
    if (earlierCopy && !wasThere) {
      earlier = ` ${earlierCopy} was no longer there: if they have moved or renamed it, they still have the old version.`;
    } else if (earlierCopy && earlierCopy !== copyPath) {
      earlier = ` ${earlierCopy} stays as well, since they have it open or may have changed it.`;
    }
    return `${goes}${earlier} Their copy is ${copyPath}. Start each change from it, and name it in \`replaces\` then: they may edit it, and other conversations may write over yours.`;
  },
});

/** Undefined for a file that the user has already, and for a chat that others read, too. */
async function copyForUser(
  filePath: string,
  call: ToolCall,
  earlierCopy: string | undefined,
): Promise<string | undefined> {
  const { request, host } = call;
  const isInOwnFolder = isReallyWithin(request.appDir, filePath);
  if (!isInOwnFolder || request.hasOtherReaders) return undefined;
  // What came by phone goes back as it is, under the name that it had.
  const received = join(request.appDir, 'uploads');
  if (request.askAtDesktop && isReallyWithin(received, filePath)) return undefined;
  const mayReplace = earlierCopy && call.isOwnWork(earlierCopy) && !isOpenElsewhere(earlierCopy);
  const copying = host.handOverFile?.(filePath, mayReplace ? earlierCopy : undefined);
  // By phone, the user gets the file itself, whatever becomes of the copy.
  return request.askAtDesktop ? copying?.catch(() => undefined) : copying;
}

function maySendOther(filePath: string, call: ToolCall): Promise<boolean | undefined> {
  const [title, why] = inLocale(
    call.request,
    ['Let your bot send this file?', 'It has read texts that may come from others.'],
    ['允许机器人发送这个文件吗？', '它读过可能来自他人的内容。'],
  );
  const description = `${why}\n\n${filePath}`;
  return call.confirm({ title, description, risk: 'high', isDenyFirst: true });
}

export const fileTools = [
  readFileTool,
  ...documentTools,
  listFilesTool,
  searchFilesTool,
  sendFileTool,
];
/** Offered only when the host has a file broker. */
export const writingTools = [writeFileTool, editFileTool, deleteFileTool];

/** As for a command that does so. */
async function askToRemove(path: string, absolutePath: string, call: ToolCall) {
  const verdict = judgeProgram(['rm', absolutePath], scopeOf(call, call.request.appDir));
  if (verdict.kind === 'allow') return undefined;
  const refusal = await settle(verdict, `delete_file ${path}`, undefined, call);
  return refusal === undefined ? undefined : failed(refusal);
}

/** Another conversation may have taken the same name for something that the user still needs. */
async function keepUserFile(path: string, absolutePath: string, call: ToolCall) {
  if (!call.userFiles.includes(absolutePath) || !existsSync(absolutePath)) return undefined;
  if (call.known.hasReadOthers) return askToRemove(path, absolutePath, call);
  return call.readFiles.has(absolutePath)
    ? undefined
    : failed(
        `Not written: ${path} is there from an earlier conversation, and the user may need it. Take another name, or read it first if they want it changed.`,
      );
}

/** Every change of a file begins here, and asks about the app that the file belongs to. */
async function writable(path: string, call: ToolCall) {
  const { app, absolutePath } = await locate(path, call);
  const broker = call.host.fileBroker;
  if (!broker) return failed('Files cannot be changed here.');
  if (!app?.relativePath) {
    return failed(`${path} lies neither in your folder nor in an app. Write it by a command.`);
  }
  // Programs of later conversations would run it.
  if (/(^|[\\/])node_modules[\\/]/.test(app.relativePath)) {
    return failed('Not written: packages are only installed by a command.');
  }
  // A new app's would lie in the messenger's own folder, where none is ever looked for.
  const isInApp = app.appId !== call.request.appId || /^apps\//.test(app.relativePath);
  if (call.request.askAtDesktop && isInApp) {
    return failed(
      'Not written: apps can only be made and changed at the desktop. Send the user to the main chat there.',
    );
  }
  return (await askToChangeApp(app.appId, call)) ?? { app, absolutePath, broker };
}

/** Writes a whole file, or revises the one that is there. */
async function change(
  path: string,
  call: ToolCall,
  given: string | Uint8Array | ((place: Place) => Promise<string | Uint8Array | ToolOutput>),
): Promise<string | ToolOutput> {
  const place = await writable(path, call);
  if ('content' in place) return place;
  const { appId, relativePath } = place.app;
  return commit(place.broker, appId, async (expectedAppRev) => {
    const content =
      typeof given === 'function'
        ? await given(place)
        : ((await keepUserFile(path, place.absolutePath, call)) ?? given);
    if (typeof content !== 'string' && !(content instanceof Uint8Array)) return content;
    // Do not start a write after the run has been aborted.
    call.signal.throwIfAborted();
    const { bytesWritten } = await place.broker.writeAppFile({
      appId,
      relativePath,
      content,
      expectedAppRev,
    });
    return `Wrote ${relativePath}, ${bytesWritten} bytes.`;
  });
}

/** Applies a change at the app's current revision, and retries after a concurrent change. */
async function commit<T>(broker: FileBroker, appId: string, act: (revision: number) => Promise<T>) {
  let revision = await broker.getAppRev(appId).catch(messageOf);
  for (let attempt = 1; typeof revision === 'number'; attempt++) {
    try {
      return await act(revision);
    } catch (error) {
      const { code, currentAppRev } = error as { code?: string; currentAppRev?: number };
      if (code === undefined) throw error;
      if (code !== 'rev_mismatch' || currentAppRev === undefined || attempt === 5) {
        return failed(messageOf(error));
      }
      revision = currentAppRev;
    }
  }
  return failed(shorten(revision));
}
