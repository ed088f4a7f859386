import { isTrialCopyId } from '../../../contracts/package/trial-copy-id.ts';
import { type BridgeRequest, invalid, optionalText } from '../http.ts';
import { requireRuntimePage } from './runtime-page.ts';

export async function serveSelfTest({ appId, input, signal }: BridgeRequest) {
  // The test deletes what it finds.
  if (!isTrialCopyId(appId)) throw invalid(`${appId} is not a trial`);
  const runtime = await requireRuntimePage(appId);
  try {
    const { testApp } = await import('../../app-tester/test-app.ts');
    const report = await testApp(runtime, { goal: optionalText(input.goal), signal });
    return { ok: true, report } as const;
  } finally {
    runtime.release();
  }
}
