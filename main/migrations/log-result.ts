import { bootLog } from '../core/boot-diagnostics.ts';

export function logResult(name: string, result: { errors: string[] }): void {
  bootLog(`[migrations] ${name}: ${JSON.stringify(result)}`, result.errors[0] ? 'WARN' : 'INFO');
}
