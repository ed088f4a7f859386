// The model's arguments. Each tool has a closed list of keys, so no path or header gets through.
import { z } from 'zod';
import { isRecord } from '../../../contracts/records.ts';
import { normalizeSnapshotRef } from '../snapshot.ts';

export const denied = (message: string) => new Error(`PERMISSION_DENIED: ${message}`);

const trimmed = (name: string, limit: number) =>
  z.string(`${name} must be a string`).trim().max(limit, `${name} exceeds ${limit} characters`);

const requiredText = (name: string, limit: number) =>
  trimmed(name, limit).min(1, `${name} is required`);

/** A blank text counts as absent. */
export const optionalText = (name: string, limit: number) =>
  trimmed(name, limit)
    .transform((text) => text || undefined)
    .optional();

export const optionalFlag = (name: string) => z.boolean(`${name} must be a boolean`).optional();

export const oneOf = <const Value extends string>(name: string, values: readonly Value[]) =>
  z.enum(values, `${name} must be ${values.join(' or ')}`);

export const tabHandle = requiredText('tabHandle', 160);
export const absoluteUrl = z.url('url must be an absolute URL');
export const saveTo = oneOf('saveTo', ['default_dir', 'user_pick']);
export const suggestedFilename = optionalText('suggestedFilename', 255);

export const snapshotRef = requiredText('ref', 64)
  .describe('From the latest browser_snapshot.')
  .transform(normalizeSnapshotRef)
  .pipe(z.string('ref must be a snapshot ref like ref_1'));

/** Any other value counts as absent. */
export const tabGeneration = z.int().min(0).optional().catch(undefined);

/** For the tools that act on a ref. */
export const refGuards = {
  snapshotId: optionalText('snapshotId', 160),
  tabGeneration,
  idempotencyKey: requiredText('idempotencyKey', 160).optional(),
};

export function parseArguments<Shape extends z.ZodRawShape>(
  shape: Shape,
  protocolVersion: string | undefined,
  given: unknown = {},
): z.infer<z.ZodObject<Shape>> {
  const isAllowed = (key: string) =>
    Object.hasOwn(shape, key) || (key === 'protocolVersion' && protocolVersion);
  if (!isRecord(given) || !Object.keys(given).every(isAllowed)) throw denied('invalid args schema');
  if (given.protocolVersion !== protocolVersion) {
    throw new Error(`VERSION_MISMATCH: protocolVersion must be ${protocolVersion}`);
  }
  const parsed = z.object(shape).safeParse(given);
  if (!parsed.success) throw denied(parsed.error.issues[0]?.message ?? 'invalid args schema');
  return parsed.data;
}

export function toJsonSchema(shape: z.ZodRawShape, protocolVersion: string | undefined) {
  const version = protocolVersion && { protocolVersion: z.enum([protocolVersion]) };
  const { $schema, ...schema } = z.toJSONSchema(z.object({ ...version, ...shape }), {
    io: 'input',
  });
  return schema;
}
