const report = /^<!--KIVO_FEEDBACK:[^\n]*"user_report_/;

/** A quality report is shown as its title and the user's note, without the agent's instructions. */
export function summarizeReport(content: string): string {
  if (!report.test(content)) return content;
  const title = /^User report: .*$/m.exec(content)?.[0];
  const note = /\nUser note: "([\s\S]*)"\n(?:\[Screenshot.*\n)?\nUser report: /.exec(content)?.[1];
  return [title, note].filter(Boolean).join('\n\n') || content;
}
