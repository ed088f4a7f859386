// The browser writes dumps of its own processes. This adds one for a fatal error of the main
// process, such as running out of memory, where the feedback bundle looks for them.
import { mkdirSync } from 'node:fs';
import { getDesktop } from '../core/desktop.ts';

export function installCrashReporter(): void {
  // Only this option, which a package's start script passes, keeps API keys out of such a report.
  if (!process.execArgv.includes('--report-exclude-env')) return;
  const { crashFolder } = getDesktop();
  mkdirSync(crashFolder, { recursive: true });
  process.report.directory = crashFolder;
  process.report.filename = `main-${Date.now()}.dmp`;
  process.report.reportOnFatalError = true;
}
