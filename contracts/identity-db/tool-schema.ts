// The subset of JSON Schema in which an app's tools describe their input.
import { RE2JS } from 're2js';
import { isRecord } from '../records.ts';

export interface ToolSchemaIssue {
  code: 'E_BAD_TOOL_SCHEMA';
  field: string;
  message: string;
}

const matchesType: Readonly<Record<string, (value: unknown) => boolean>> = {
  null: (value) => value === null,
  boolean: (value) => typeof value === 'boolean',
  integer: Number.isInteger,
  number: (value) => typeof value === 'number' && !Number.isNaN(value),
  string: (value) => typeof value === 'string',
  array: Array.isArray,
  object: isRecord,
};
const isSupported = (type: unknown) => typeof type === 'string' && Object.hasOwn(matchesType, type);

/** Appends all errors in a schema to `issues`. */
export function validateToolInputSchema(
  schema: unknown,
  path: string,
  issues: ToolSchemaIssue[],
): void {
  const report = (field: string, message: string) => add(issues, field, message);
  if (!isRecord(schema)) {
    report(path || '(root)', 'schema must be a non-null object');
    return;
  }
  const { type, properties, required, items } = schema;
  if (typeof type === 'string') {
    if (!isSupported(type)) report(`${path}.type`, `unsupported type: ${type}`);
  } else if (Array.isArray(type)) {
    if (!type.every(isSupported)) {
      report(`${path}.type`, `unsupported type union: ${JSON.stringify(type)}`);
    }
  } else if (type !== undefined) {
    report(`${path}.type`, 'type must be string or string[]');
  }
  if (properties !== undefined && !isRecord(properties)) {
    report(`${path}.properties`, 'properties must be an object');
  }
  if (required !== undefined && !Array.isArray(required)) {
    report(`${path}.required`, 'required must be array of strings');
  }
  for (const name of Array.isArray(required) ? required : []) {
    if (typeof name === 'string') continue;
    report(`${path}.required`, `required entries must be strings: ${JSON.stringify(name)}`);
  }
  for (const [name, member] of Object.entries(isRecord(properties) ? properties : {})) {
    validateToolInputSchema(member, `${path}.properties.${name}`, issues);
  }
  if (items !== undefined) validateToolInputSchema(items, `${path}.items`, issues);
}

/** Appends all of a value's violations of an already validated schema to `issues`. */
export function validateToolInput(
  schema: unknown,
  value: unknown,
  path: string,
  issues: ToolSchemaIssue[],
): void {
  if (!isRecord(schema)) return;
  const types = [schema.type].flat().filter((type) => typeof type === 'string');
  if (types.length > 0 && !types.some((type) => isSupported(type) && matchesType[type]?.(value))) {
    const message = `type mismatch: expected ${types.join('|')}, got ${typeName(value)}`;
    add(issues, path || '(root)', message);
    return;
  }
  if (Array.isArray(schema.enum) && !schema.enum.some((member) => isDeeplyEqual(member, value))) {
    add(issues, path || '(root)', `value not in enum: ${JSON.stringify(schema.enum)}`);
  }
  if (typeof value === 'string') checkText(schema, value, path, issues);
  else if (typeof value === 'number') checkNumber(schema, value, path, issues);
  else if (Array.isArray(value)) checkList(schema, value, path, issues);
  else if (isRecord(value)) checkRecord(schema, value, path, issues);
}

type Schema = Record<string, unknown>;

function checkText(schema: Schema, value: string, path: string, issues: ToolSchemaIssue[]): void {
  checkBounds(schema, ['minLength', 'maxLength'], 'string length', value.length, path, issues);
  const { pattern } = schema;
  if (typeof pattern !== 'string' || matchesPattern(pattern, value)) return;
  add(issues, path, `string does not match pattern /${pattern}/`);
}

function checkNumber(schema: Schema, value: number, path: string, issues: ToolSchemaIssue[]): void {
  checkBounds(schema, ['minimum', 'maximum'], 'value', value, path, issues);
  const { multipleOf } = schema;
  if (typeof multipleOf !== 'number' || multipleOf <= 0) return;
  // In floating point, 0.3 % 0.1 is close to 0.1 rather than 0.
  const remainder = Math.abs(value % multipleOf);
  if (Math.min(remainder, multipleOf - remainder) > 1e-9) {
    add(issues, path, `value ${value} not multipleOf ${multipleOf}`);
  }
}

function checkList(schema: Schema, value: unknown[], path: string, issues: ToolSchemaIssue[]) {
  checkBounds(schema, ['minItems', 'maxItems'], 'array length', value.length, path, issues);
  if (schema.items === undefined) return;
  for (const [index, element] of value.entries()) {
    validateToolInput(schema.items, element, `${path}[${index}]`, issues);
  }
}

function checkRecord(schema: Schema, value: Schema, path: string, issues: ToolSchemaIssue[]) {
  const { required, properties, additionalProperties } = schema;
  for (const name of Array.isArray(required) ? required : []) {
    if (typeof name === 'string' && !Object.hasOwn(value, name)) {
      add(issues, `${path}.${name}`, `required property missing: ${name}`);
    }
  }
  if (!isRecord(properties)) return;
  for (const [name, member] of Object.entries(value)) {
    if (Object.hasOwn(properties, name)) {
      validateToolInput(properties[name], member, `${path}.${name}`, issues);
    } else if (additionalProperties === false) {
      add(issues, `${path}.${name}`, `additional property not allowed: ${name}`);
    }
  }
}

function checkBounds(
  schema: Schema,
  [lowest, highest]: [string, string],
  subject: string,
  value: number,
  path: string,
  issues: ToolSchemaIssue[],
): void {
  const least = schema[lowest];
  const most = schema[highest];
  if (typeof least === 'number' && value < least) {
    add(issues, path, `${subject} ${value} < ${lowest} ${least}`);
  }
  if (typeof most === 'number' && value > most) {
    add(issues, path, `${subject} ${value} > ${highest} ${most}`);
  }
}

/** Uses a linear-time regex engine: native expressions can backtrack exponentially. */
function matchesPattern(pattern: string, value: string): boolean {
  try {
    return RE2JS.compile(RE2JS.translateRegExp(pattern)).matcher(value).find();
  } catch {
    // The pattern is invalid or uses lookaround, which this engine lacks: accept the value.
    return true;
  }
}

function isDeeplyEqual(a: unknown, b: unknown): boolean {
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((element, index) => isDeeplyEqual(element, b[index]));
  }
  if (!isRecord(a) || !isRecord(b)) return a === b;
  const names = Object.keys(a);
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => Object.hasOwn(b, name) && isDeeplyEqual(a[name], b[name]))
  );
}

function typeName(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}

function add(issues: ToolSchemaIssue[], field: string, message: string): void {
  issues.push({ code: 'E_BAD_TOOL_SCHEMA', field, message });
}
