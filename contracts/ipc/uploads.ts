import type { ImageMediaType } from '@kivostrell/kivoagent';
import type { Failure } from './index.ts';
import { call } from './rows.ts';

/** Chat attachments: files stored for the agent, and images read for the model. */
export interface UploadCalls {
  /** The content is base64. `modifiedMs` becomes the copy's own date. `filePath` is absolute. */
  'kivoagent:upload-file': (
    fileName: string,
    content: string,
    modifiedMs?: number,
  ) => { ok: true; filePath: string; originalName: string; safeFileName: string } | Failure;
  /** The latest upload of that name and, when given, that size. */
  'kivoagent:find-uploaded-file': (
    fileName: string,
    sizeBytes?: number,
  ) => ({ ok: true; mtimeMs: number; filePath: string } & UploadRecord) | Failure;
  'kivostrell:image-sniff': (path: string) => ImageSniffReply;
  /** One entry for each path, in the same order. */
  'kivostrell:image-to-base64': (request: {
    paths: string[];
    mediaTypes: string[];
    /** For each image; 50 MiB without it. */
    maxRawBytes?: number;
  }) => ImageToBase64Entry[];
}

/** An upload's metadata. */
export interface UploadRecord {
  originalName: string;
  safeFileName: string;
  /** ISO 8601. */
  uploadedAt: string;
}

export type ImageSniffReply =
  | { isImage: true; mediaType: ImageMediaType }
  /** Without `error` the file was read and is no image. */
  | { isImage: false; error?: string };

export type ImageToBase64Entry =
  | { base64: string; mediaType: string; size_bytes: number }
  | { error: string; reason: 'too_large' | 'read_error' | 'decode_error' };

declare module './index.ts' {
  interface Calls extends UploadCalls {}
}

export const uploadsApi = {
  kivoagentUploadFile: call('kivoagent:upload-file'),
  kivoagentFindUploadedFile: call('kivoagent:find-uploaded-file'),
  kivoagentImageSniff: call('kivostrell:image-sniff'),
  kivoagentImageToBase64: call('kivostrell:image-to-base64'),
};
