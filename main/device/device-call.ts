// What every adapter gets from the broker: the call, and the type of its handlers.
import type { z } from 'zod';
import type { ActionDefinition } from '../../contracts/app-bridge/action.ts';
import type { DevicePayloadBytes } from '../../contracts/app-bridge/actions/devices.ts';
import { capabilityRequired } from '../../contracts/app-bridge/capability-gateway.ts';
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Caller } from '../ipc/registry.ts';

export interface DeviceCall {
  appId: string;
  capabilities: readonly string[];
  frame: Caller;
}

type DataOf<Reply> = Reply extends { data: infer Data } ? Data : never;

/** A handler returns the `data` of its reply, or throws a `DeviceError`. */
export type DeviceHandlers<Actions extends Record<string, ActionDefinition>> = {
  [A in keyof Actions]: (
    payload: z.output<Actions[A]['payload']>,
    call: DeviceCall,
  ) => DataOf<z.output<Actions[A]['reply']>> | Promise<DataOf<z.output<Actions[A]['reply']>>>;
};

/** For rules that depend on the payload, or that need a second capability. */
export function requireCapability({ capabilities }: DeviceCall, name: string): void {
  if (capabilities.includes(name)) return;
  throw new DeviceError('CAPABILITY_MISSING', capabilityRequired([name]));
}

export const toBuffer = (data: DevicePayloadBytes) =>
  typeof data === 'string' ? Buffer.from(data, 'base64') : Buffer.from(data);

/** A missing optional library fails only the actions that need it. */
export async function loadLibrary<T>(name: string, load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch (error) {
    console.warn(`[device-broker] ${name} could not be loaded: ${messageOf(error)}`);
    throw new DeviceError('NOT_IMPLEMENTED', `The ${name} library is not installed`, {
      nextActions: ['Install the optional dependencies again, with their native bindings'],
    });
  }
}

/** Confines discovery and WebRTC to the interface with this IPv4 address. */
export const lanInterface = () => process.env.KIVOSTRELL_LAN_INTERFACE || undefined;
