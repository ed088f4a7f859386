// Compares the tools that a manifest declares with the handlers that the app's script binds.
import { findExportBindings } from './export-bindings.ts';
import { type AppExport, type ExportingManifest, listExports } from './provider.ts';

interface LintIssue {
  rule:
    | 'L_MISSING_INSTRUCTION'
    | 'L_DEPRECATED_DESCRIPTION'
    | 'L_BOUND_NOT_DECLARED'
    | 'L_DECLARED_NOT_BOUND'
    | 'L_DEFINE_EXPORT_DYNAMIC';
  severity: 'fatal' | 'warn';
  exportName?: string;
  byteOffset?: number;
  message: string;
}

interface ExportLintResult {
  status: 'pass' | 'warn' | 'fail';
  issues: LintIssue[];
  exportStatus: Record<string, 'declared+bound' | 'declared-only' | 'bound-only'>;
  boundNames: string[];
  dynamicBindingCount: number;
}

export function lintManifestExports(
  manifest: ExportingManifest,
  { source }: { source: string },
): ExportLintResult {
  const exported = listExports(manifest);
  const declared = new Set(exported.map(({ name }) => String(name)));
  const calls = findExportBindings(source);
  const bindings = calls.flatMap(({ name, byteOffset }) =>
    name === undefined ? [] : [{ name, byteOffset }],
  );
  const bound = new Set(bindings.map(({ name }) => name));
  const dynamicBindingCount = calls.length - bindings.length;

  const issues = [
    ...exported.flatMap(checkInstruction),
    ...bindings.filter(({ name }) => !declared.has(name)).map(boundNotDeclared),
    ...[...declared].filter((name) => !bound.has(name)).map(declaredNotBound),
    ...(dynamicBindingCount > 0 ? [dynamicBindings(dynamicBindingCount)] : []),
  ];
  const statusOf = (name: string) => {
    if (!declared.has(name)) return 'bound-only';
    return bound.has(name) ? 'declared+bound' : 'declared-only';
  };
  const hasFatal = issues.some(({ severity }) => severity === 'fatal');
  return {
    status: hasFatal ? 'fail' : issues.length > 0 ? 'warn' : 'pass',
    issues,
    exportStatus: Object.fromEntries([...declared, ...bound].map((name) => [name, statusOf(name)])),
    boundNames: [...bound].sort(),
    dynamicBindingCount,
  };
}

function checkInstruction({ name, mcp_instruction, description }: Partial<AppExport>): LintIssue[] {
  const isPresent = (text: unknown) => typeof text === 'string' && text.trim() !== '';
  if (isPresent(mcp_instruction)) return [];
  const exportName = String(name);
  const subject = `manifest.exports[name='${exportName}']`;
  if (isPresent(description)) {
    const message = `${subject} uses the legacy single-field 'description'. Migrate to mcp_instruction (LLM-facing) + ui_tooltip (UI copy) for rev3.4.1 — description is kept as a deprecation alias and will eventually be removed.`;
    return [{ rule: 'L_DEPRECATED_DESCRIPTION', severity: 'warn', exportName, message }];
  }
  const message = `${subject} has neither mcp_instruction nor description. Add an mcp_instruction string ("verb + object + side-effect summary", ≤200 chars) — this is the LLM-facing tool descriptor.`;
  return [{ rule: 'L_MISSING_INSTRUCTION', severity: 'fatal', exportName, message }];
}

function boundNotDeclared({ name, byteOffset }: { name: string; byteOffset: number }): LintIssue {
  const message = `defineExport({ name: '${name}' }) found in app source but '${name}' is not declared in manifest.exports[]. Add the declaration to kivo.json or remove the defineExport call.`;
  return { rule: 'L_BOUND_NOT_DECLARED', severity: 'fatal', exportName: name, byteOffset, message };
}

function declaredNotBound(name: string): LintIssue {
  const message = `manifest.exports[].name='${name}' has no matching defineExport({name: '${name}'}) call in app source — installer will mark this export as disabled. Add a handler binding at app init, or remove the manifest entry.`;
  return { rule: 'L_DECLARED_NOT_BOUND', severity: 'warn', exportName: name, message };
}

function dynamicBindings(count: number): LintIssue {
  const message = `${count} defineExport(...) call(s) have a non-static \`name\` (variable / template literal / spread). Static name strings are required for install-time consistency checking. Inline a literal string or move dynamic registration behind a feature flag.`;
  return { rule: 'L_DEFINE_EXPORT_DYNAMIC', severity: 'warn', message };
}
