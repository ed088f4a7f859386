export interface LarkRequest {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** Starts with `/open-apis/`. Ids in it must be encoded. */
  url: string;
  params?: Record<string, unknown>;
  data?: Record<string, unknown> | undefined;
  /** Sends `data` as a multipart form; its values may be streams. */
  isMultipart?: boolean;
}

/** The Open Platform's REST API, authenticated as one app. */
export interface LarkClient {
  /** Resolves to the reply's `data`. A non-zero `code` rejects, like an HTTP or network error. */
  request<Data = Record<string, unknown>>(request: LarkRequest): Promise<Partial<Data>>;
}
