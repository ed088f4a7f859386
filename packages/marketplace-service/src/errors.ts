import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { z } from 'zod';

/** A refusal. The desktop shows its message to the user as it is. */
export class ApiError extends Error {
  readonly status: ContentfulStatusCode;
  readonly code: string;

  constructor(status: ContentfulStatusCode, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export const notFound = (what: string) =>
  new ApiError(404, 'E_NOT_FOUND', `This ${what} is not on the marketplace.`);

export async function readBody<Body>(c: Context, schema: z.ZodType<Body>): Promise<Body> {
  const result = schema.safeParse(await c.req.json().catch(() => undefined));
  if (result.success) return result.data;
  const problems = result.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
  throw new ApiError(400, 'E_BAD_REQUEST', `The request is invalid (${problems.join('; ')}).`);
}
