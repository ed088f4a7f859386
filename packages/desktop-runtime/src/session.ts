import type { Cookies, Download, PermissionRequest, SchemeHandler, Session } from './interface.ts';

/** What pages of one partition share. */
export class PartitionSession implements Session {
  readonly partition: string;
  userAgent = '';
  #schemeHandlers = new Map<string, SchemeHandler>();
  #decidePermission: ((ask: PermissionRequest) => boolean | Promise<boolean>) | undefined;

  constructor(partition: string) {
    this.partition = partition;
  }

  handleScheme(scheme: string, handler: SchemeHandler): void {
    this.#schemeHandlers.set(scheme, handler);
  }

  answer(request: Request): Response | Promise<Response> {
    const handler = this.#schemeHandlers.get(new URL(request.url).protocol.slice(0, -1));
    return handler?.(request, this) ?? new Response('Not found', { status: 404 });
  }

  handlePermissions(handler: (ask: PermissionRequest) => boolean | Promise<boolean>): void {
    this.#decidePermission = handler;
  }

  async decidePermission(ask: PermissionRequest): Promise<boolean> {
    try {
      return (await this.#decidePermission?.(ask)) ?? false;
    } catch (error) {
      console.error('[desktop-runtime] a permission could not be decided:', error);
      return false;
    }
  }

  handleDownloads(
    _handler: (download: Download) => string | undefined | Promise<string | undefined>,
  ): void {}
  setUserAgent(_userAgent: string, _acceptLanguages?: string): void {}
  get cookies(): Cookies {
    throw new Error('later');
  }
  async resolveProxy(_url: string): Promise<string> {
    return 'DIRECT';
  }
  async clearData(): Promise<void> {}
}
