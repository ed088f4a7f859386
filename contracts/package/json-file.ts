import { isRecord } from '../records.ts';
import type { PackageIssue, PackageIssueCode } from './files.ts';

/** Collects the validation errors of one JSON file in a package. */
export class JsonFileReport {
  readonly #path: string;
  readonly #code: PackageIssueCode;
  readonly #issues: PackageIssue[];

  constructor(path: string, code: PackageIssueCode, issues: PackageIssue[]) {
    this.#path = path;
    this.#code = code;
    this.#issues = issues;
  }

  add(message: string, field?: string, code = this.#code): void {
    this.#issues.push({
      code,
      path: this.#path,
      ...(field === undefined ? {} : { field }),
      message,
    });
  }

  /** Reports `message` for the field unless the condition holds. */
  require(holds: boolean, field: string, message: string): boolean {
    if (!holds) this.add(message, field);
    return holds;
  }

  readObject(text: string): Record<string, unknown> | undefined {
    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch (error) {
      this.add(`${this.#path} is not valid JSON: ${(error as Error).message}`);
      return undefined;
    }
    if (isRecord(value)) return value;
    this.add(`${this.#path} must be an object`);
    return undefined;
  }

  get isClean(): boolean {
    return !this.#issues.some((issue) => issue.path === this.#path);
  }
}
