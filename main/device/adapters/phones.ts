// Android and iOS devices, through the command-line tools in `native-bin`.
import { once } from 'node:events';
import { delimiter } from 'node:path';
import { text } from 'node:stream/consumers';
import { startTree, stopTree } from '@kivostrell/node-kit/process-tree';
import type { phoneActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import { withoutModelKeys } from '../../../contracts/engine/model-keys.ts';
import type { DeviceHandlers } from '../device-call.ts';
import { resolveNativeBinary } from '../native-bin/resolve-binary.ts';

const timeLimitMs = 15_000;
const killGraceMs = 2000;

export const phoneHandlers: DeviceHandlers<typeof phoneActions> = {
  'device.android.list': async () =>
    (await runPhoneTool('adb', ['devices', '-l'])).flatMap((line) => {
      const [, serial, state] = /^(?!List of|\*)(\S+)\s+(no permissions|\S+)/.exec(line) ?? [];
      return serial && state ? { serial, state, model: /\bmodel:(\S+)/.exec(line)?.[1] } : [];
    }),
  'device.ios.list': async () => [...new Set(await runPhoneTool('idevice_id', ['-l']))],
  async 'device.ios.info'({ udid }) {
    const lines = await runPhoneTool('ideviceinfo', ['-u', udid]);
    const pairs = lines.map((line) => /^(\w+): (.*)$/.exec(line)?.slice(1));
    return Object.fromEntries(pairs.filter((pair) => !!pair));
  },
};

/** Returns the lines of its output. */
async function runPhoneTool(name: 'adb' | 'idevice_id' | 'ideviceinfo', args: string[]) {
  const path = resolveNativeBinary(name);
  if (!path) {
    const code = name === 'adb' ? 'ADB_NOT_BUNDLED' : 'LIBIMD_NOT_BUNDLED';
    throw new DeviceError(code, `${name} is not part of this installation`);
  }
  const env = withoutModelKeys(name === 'adb' ? process.env : withIosLibraries());
  const child = startTree(path, args, { env });
  const timer = setTimeout(() => void stopTree(child, { graceMs: killGraceMs }), timeLimitMs);
  const [stdout, stderr, [code]] = await Promise.all([
    text(child.stdout),
    text(child.stderr),
    once(child, 'close'),
  ]).finally(() => clearTimeout(timer));
  if (code !== 0) throw new Error(`${name} failed: ${stderr.trim() || 'no answer in time'}`);
  return stdout.split(/\r?\n/).filter(Boolean);
}

function withIosLibraries(): NodeJS.ProcessEnv {
  const folder = resolveNativeBinary('libimobiledevice');
  const variable =
    { win32: 'PATH', darwin: 'DYLD_LIBRARY_PATH' }[process.platform as string] ?? 'LD_LIBRARY_PATH';
  const searchPath = [folder, process.env[variable]].filter(Boolean).join(delimiter);
  return { ...process.env, [variable]: searchPath };
}
