// Plays another operating system: its name, and the tools that `systemTools` runs.
import { basename } from 'node:path';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { onTestFinished, vi } from 'vitest';

/** Returns the tool's output, or throws. */
export type FakeTool = (...args: string[]) => unknown;

/** For the current test. A tool that is not listed is missing, and nothing is started detached. */
export function fakeTools(tools: Record<string, FakeTool>) {
  const calls: string[][] = [];
  const run = vi.spyOn(systemTools, 'run').mockImplementation(async (program, args) => {
    calls.push([basename(program), ...args]);
    const tool = tools[basename(program)];
    if (!tool) throw new Error(`spawn ${program} ENOENT`);
    const output = String((await tool(...args)) ?? '');
    return { stdout: output, stderr: output };
  });
  const detached = vi.spyOn(systemTools, 'startDetached').mockImplementation(() => {});
  onTestFinished(() => {
    run.mockRestore();
    detached.mockRestore();
  });
  return { calls, detached };
}

/** For the current test. */
export function fakeProcess(
  facts: Partial<Pick<NodeJS.Process, 'platform' | 'arch' | 'execPath'>>,
) {
  for (const [name, value] of Object.entries(facts)) {
    const real = Object.getOwnPropertyDescriptor(process, name) ?? {};
    Object.defineProperty(process, name, { value, configurable: true });
    onTestFinished(() => void Object.defineProperty(process, name, real));
  }
}
