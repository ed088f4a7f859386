import type { BridgeRequest } from '../http.ts';
import { optionalText } from '../http.ts';
import { requireRuntimePage } from './runtime-page.ts';

export async function serveSelfTest({ appId, input, signal }: BridgeRequest) {
  const runtime = await requireRuntimePage(appId);
  try {
    const { testApp } = await import('../../app-tester/test-app.ts');
    const report = await testApp(runtime, { goal: optionalText(input.goal), signal });
    return { ok: true, report } as const;
  } finally {
    runtime.release();
  }
}
