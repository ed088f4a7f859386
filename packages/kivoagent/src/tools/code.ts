// Runs scripts that the model writes, with a managed interpreter or one from the PATH.
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import type { EngineOptions, ExecResult } from '../interface.ts';
import { findProgram } from '../shell-profile.ts';
import { scopeOf, settle } from './command-questions.ts';
import { judgeProgram } from './command-rules/command-policy.ts';
import { hasLinkedFiles } from './command-rules/outside-files.ts';
import {
  onlyCalculates,
  onlyMakesDocuments,
  onlyReadsFiles,
} from './command-rules/python-script.ts';
import { describeResult, noteOutput } from './commands.ts';
import { defineTool, failed, shorten, type ToolCall } from './tool.ts';

export type CodeLanguage = 'python' | 'node';

/** Packages for reading and writing office documents, installed with the managed Python. */
export const RECOMMENDED_PYTHON_PACKAGES_FOR_OFFICE: readonly string[] = [
  'openpyxl',
  'python-docx',
  'pypdf',
  'python-pptx',
  'reportlab',
];

const programs: Readonly<Record<CodeLanguage, { own: string[]; onPath: string[]; file: string }>> =
  {
    python: { own: ['bin/python3', 'python.exe'], onPath: ['python3', 'python'], file: 'code.py' },
    node: { own: ['bin/node', 'node.exe'], onPath: ['node'], file: 'code.mjs' },
  };

/** Models write modules and CommonJS alike. Both find packages and files from the working folder. */
const nodeStart = `import { createRequire } from 'node:module';
globalThis.require = createRequire(process.cwd() + '/');
globalThis.__dirname = process.cwd();
await import('./code.mjs');
`;

/** The install folder of a managed interpreter. It contains `bin`, or the executable on Windows. */
const codeRuntimeDir = ({ codeRuntimesDir }: EngineOptions, language: CodeLanguage) =>
  join(codeRuntimesDir, language);

function findInterpreter(host: EngineOptions, language: CodeLanguage): string | undefined {
  const { own, onPath } = programs[language];
  const dir = codeRuntimeDir(host, language);
  const suffix = process.platform === 'win32' ? '.exe' : '';
  const known = own.map((path) => join(dir, path)).find((path) => existsSync(path));
  const found = known ?? onPath.map((name) => findProgram(name + suffix)).find(Boolean);
  return found ?? (language === 'node' ? process.execPath : undefined);
}

export const codeTool = defineTool({
  name: 'execute_code',
  description:
    'Runs a Python or Node script in your folder and answers what it prints. Good for calculations and for office documents.',
  phase: 'executing',
  input: z.object({
    language: z.enum(['python', 'node']),
    code: z.string().min(1),
    timeout_ms: z.int().min(1).max(600_000).default(120_000),
  }),
  async run({ language, code, timeout_ms }, call) {
    const { host, request } = call;
    if (!host.execProvider) return failed('Programs cannot be run here.');
    const interpreter = findInterpreter(host, language);
    if (!interpreter) {
      const reason = `No ${language} was found on this machine.`;
      return failed(missingRuntime(call, language, reason));
    }
    const verdict = judgeProgram([language], scopeOf(call, request.appDir));
    const isHarmless =
      language === 'python' &&
      (onlyCalculates(code) ||
        (verdict.kind === 'allow' &&
          (onlyReadsFiles(code) || (onlyMakesDocuments(code) && !hasLinkedFiles(request.appDir)))));
    if (!isHarmless) {
      const refusal = await settle(verdict, code, undefined, call, true);
      if (refusal) return failed(refusal);
    }
    const dir = await mkdtemp(join(tmpdir(), 'agent-code-'));
    try {
      let file = join(dir, programs[language].file);
      await writeFile(file, code);
      if (language === 'node') {
        file = join(dir, 'start.mjs');
        await writeFile(file, nodeStart);
      }
      const options = { cwd: request.appDir, timeout: timeout_ms };
      const { execProvider } = host;
      const execute = () => execProvider.exec(interpreter, [file], options);
      const result = await noteOutput(code, request.appDir, call, execute, true);
      const missing = language === 'python' && findMissingPackage(result);
      if (!missing) return describeResult(result);
      const reason = `The Python of this machine lacks ${missing}.`;
      return failed(shorten(missingRuntime(call, language, reason, result)));
    } finally {
      await rm(dir, { recursive: true, force: true });
    }
  },
});

/** The office package for want of which a script failed. Most systems let nobody add one. */
function findMissingPackage({ stderr, exitCode }: ExecResult): string | undefined {
  const [, module] = /^ModuleNotFoundError: No module named '(\w+)/m.exec(stderr) ?? [];
  if (exitCode === 0 || !module) return undefined;
  const names = [module, `python-${module}`];
  return RECOMMENDED_PYTHON_PACKAGES_FOR_OFFICE.find((name) => names.includes(name));
}

const offeredAtDesktop =
  'The program can install one, but offers it only in the main chat at the desktop, when a script there lacks it.';

/**
 * The shell detects this result by its prefix and offers to install the runtime: keep the key
 * order.
 */
const missingRuntime = (
  { host, request }: ToolCall,
  language: CodeLanguage,
  reason: string,
  result: Partial<ExecResult> = {},
) =>
  JSON.stringify({
    status: 'runtime_not_found',
    language,
    stdout: '',
    stderr: '',
    exitCode: null,
    durationMs: 0,
    ...result,
    hint: `${reason} ${request.askAtDesktop ? offeredAtDesktop : 'The program can install one.'}`,
    runtimeInstallDir: codeRuntimeDir(host, language),
  });
