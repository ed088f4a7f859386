// Where usage events and diagnostic reports go.
import { initAnalytics } from './analytics.ts';
import { setDiagnosticService } from './diagnostics.ts';

/** The marketplace takes both, unless the environment names services of their own. */
export function sendReportsTo(marketplaceUrl: string): void {
  if (!process.env.KIVOSTRELL_ANALYTICS_URL) initAnalytics(marketplaceUrl);
  setDiagnosticService(marketplaceUrl);
}
