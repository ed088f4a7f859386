// Asks the user before a command runs, if need be: because it can destroy something, because it can send
// something that a stranger may want, or because strangers may be behind the run's programs altogether.
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import type { CommandScope, Verdict } from './command-rules/command-policy.ts';
import {
  filesIn,
  homeFilesIn,
  mayMatchOptions,
  modulesBeside,
  type NamedFile,
  newScriptsIn,
} from './command-rules/named-files.ts';
import { onlyConverts } from './command-rules/office-conversion.ts';
import { onlyReadsOrLoads, receiversOf } from './command-rules/outgoing.ts';
import { addressesIn, withTextsBehind } from './leaving.ts';
import { beganAt } from './limits.ts';
import { locate } from './places.ts';
import { sourceOf } from './text-sources.ts';
import { inLocale, type ToolCall } from './tool.ts';

export function scopeOf(call: ToolCall, workdir: string) {
  const { request, host, startedAt, commands, userFiles } = call;
  // A messenger's run cannot change apps.
  const appsDir = request.askAtDesktop ? undefined : host.appsDir;
  const ownFolders = [request.appDir, ...(appsDir ? [appsDir] : [])];
  const place = { workdir, ownFolders, userFiles, startedAt };
  return { isChat: request.op === 'chat', place, ...commands } satisfies CommandScope;
}

/** Asks the user if need be. Resolves to the reason why the command may not run, if there is one. */
export async function settle(
  verdict: Verdict,
  line: string,
  cwd: string | undefined,
  call: ToolCall,
  isScript = false,
): Promise<string | undefined> {
  if (verdict.kind === 'refuse') return `This command is refused: ${verdict.reason}.`;
  const { commands, known } = call;
  const { absolutePath: workdir } = await locate(cwd ?? '.', call);
  const { command, mayBeOthersWish, sending } = suspect(line, workdir, call, isScript);
  if (mayBeOthersWish && commands.mayRunPrograms === false) return noPrograms;
  if (verdict.kind === 'allow' && !sending) {
    return mayBeOthersWish ? settlePrograms(command, call) : undefined;
  }

  // Whoever lets such a program online, or change a file, needs no second question about programs.
  const isAboutAll = mayBeOthersWish && !sending?.isSender && !commands.mayRunPrograms;
  const isLed = (sending || isAboutAll) && known.holdsOthers;
  const userFiles = sending ? homeFilesIn(command).join(', ') : '';
  const [question, others, all, why, named, folder] = inLocale(
    call.request,
    [
      'Run this command?',
      isLed && 'This conversation has read texts that may come from others, and hold their orders.',
      isAboutAll && covered,
      verdict.kind === 'ask' && `Why you are asked: ${verdict.reason}.`,
      userFiles && `Files of yours that it names: ${userFiles}`,
      'Folder: ',
    ],
    [
      '要运行这条命令吗？',
      isLed && '本次对话读过可能来自他人的内容，其中可能含有他人的指令。',
      isAboutAll && coveredZh,
      verdict.kind === 'ask' && `询问原因：${verdict.reasonZh}。`,
      userFiles && `它涉及你的文件：${userFiles}`,
      '文件夹：',
    ],
  );
  // The same command does more harm elsewhere than in the run's own folder.
  const where = cwd && folder + workdir;
  // The command comes last: a long one would hide the rest.
  const details = [others, all, why, named, where].filter(Boolean).join('\n');
  const addresses = addressesIn(command).join('\n');
  const sent = sending && withTextsBehind(command, addresses, sending.receiver, call);
  const answer = await call.confirm({
    title: sending ? describeSending(sending, call) : question,
    description: [details, sent?.description ?? command].filter(Boolean).join('\n\n'),
    risk: 'high',
    isDenyFirst: Boolean(sending) || mayBeOthersWish,
  });
  if (answer) {
    if (verdict.kind === 'ask') commands.allowedWrites.push(...(verdict.writes ?? []));
    if (sending && sent) known.allow(sent.text, sending.receiver);
    if (isAboutAll) commands.mayRunPrograms = true;
    return undefined;
  }
  commands.hasRefused ||= answer === false;
  const reason = verdict.kind === 'ask' ? verdict.reason : 'it can send something';
  return answer === false ? `The user did not allow this command: ${reason}.` : nobodyThere(reason);
}

interface Suspicion {
  /** With the scripts that the run has written for it. */
  command: string;
  /** Strangers may be behind it, and the user has not let programs run since they were read. */
  mayBeOthersWish: boolean;
  /** It can send something that they may want. */
  sending?: { receiver: string; isSender: boolean };
}

function suspect(line: string, workdir: string, call: ToolCall, isScript: boolean): Suspicion {
  const { known, commands } = call;
  const isInOwnFolder = isReallyWithin(call.request.appDir, workdir);
  const isHarmless =
    (onlyReadsOrLoads(line, known) && !mayMatchOptions(line, workdir)) ||
    (isInOwnFolder && onlyConverts(line, workdir));
  if (!isScript && isHarmless) return { command: line, mayBeOthersWish: false };
  const scripts = isScript ? [line] : newScriptsIn(line, workdir, beganAt(call));
  const command = isScript ? line : [line, ...scripts].join('\n\n');
  const isOfOthers = ({ path, isStarted, isListed }: NamedFile) =>
    isStarted
      ? sourceOf({ absolutePath: path }, call) === 'outside'
      : !isListed && call.mayHoldOthersText(path);
  const isLed =
    !isScript &&
    (filesIn(line, workdir).some(isOfOthers) ||
      modulesBeside(line, workdir, call.request.appDir).some((path) =>
        call.mayHoldOthersText(path),
      ));
  if (isLed) known.add('outside');
  const isFollowingUp = known.holdsOthers && !commands.earlier?.mayRunPrograms;
  const suspicion = { command, mayBeOthersWish: known.hasReadOthers || isFollowingUp };
  const receivers = receiversOf(isScript ? '' : line, scripts, known);
  if (!receivers) return suspicion;
  const receiver = receivers.hosts.join(', ');
  // Without a host in sight, it goes where the user has sent such things before.
  const isChosen = !receiver && !known.holdsOthers;
  if (isChosen || !known.carries(command, receiver)) return suspicion;
  return { ...suspicion, sending: { receiver, isSender: receivers.isSender } };
}

function describeSending(
  { receiver, isSender }: NonNullable<Suspicion['sending']>,
  { request }: ToolCall,
): string {
  const to = receiver && ` to ${receiver}`;
  return isSender
    ? inLocale(
        request,
        `Let this program send something${to}?`,
        `允许这个程序${receiver && `向 ${receiver} `}发送内容吗？`,
      )
    : inLocale(request, `Let this program connect${to}?`, `允许这个程序连接 ${receiver} 吗？`);
}

/** What a yes to programs covers. What they do on their own cannot be seen. */
const covered =
  'A yes lets it run any programs, and you will not see which of your files they read or send. You are asked again once a later request has it read web pages, mails, downloads or the like.';
const coveredZh =
  '允许后，它可以运行任何程序，你不会看到这些程序读取或发送了你的哪些文件。如果你之后的请求让它读取网页、邮件、下载的文件等内容，会再次询问你。';

/** The conversation holds texts by others, which may be behind its commands. One answer holds for all. */
async function settlePrograms(command: string, call: ToolCall): Promise<string | undefined> {
  const { commands, request } = call;
  if (commands.mayRunPrograms) return undefined;
  const [title, why] = inLocale(
    request,
    [
      'May this task run programs on your computer?',
      `The agent has read texts that others may have written, and these can hold orders. ${covered}\n\nFirst it wants to run:`,
    ],
    [
      '允许此任务在你的电脑上运行程序吗？',
      `智能体读过可能由他人撰写的内容，其中可能含有他人的指令。${coveredZh}\n\n它首先想运行：`,
    ],
  );
  const description = `${why}\n\n${command}`;
  const answer = await call.confirm({ title, description, risk: 'high', isDenyFirst: true });
  if (answer === undefined) return nobodyThere('it runs a program');
  commands.mayRunPrograms = answer;
  commands.hasRefused ||= !answer;
  return answer ? undefined : noPrograms;
}

const noPrograms =
  'Not run: texts by others may be behind it, and the user does not let this task run programs. Go on without.';
const nobodyThere = (reason: string) =>
  `Nobody is there to allow this command, which needs the user's approval: ${reason}.`;
