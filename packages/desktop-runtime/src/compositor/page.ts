import type { Command, Notice, PlacedView } from './commands.ts';

/** The element that embeds a page of its own process. */
interface ViewElement extends HTMLElement {
  partition: string;
  src: string;
  setZoom(factor: number): Promise<void>;
  setAudioMuted(isMuted: boolean): void;
}

/**
 * Runs inside the page that draws a window. Its text is sent there, so it may use nothing from
 * outside of itself.
 */
export function runCompositor(tellName: string, first: Command[]): void {
  const views = new Map<number, ViewElement>();
  const permissions = new Map<number, { allow(): void; deny(): void }>();
  let lastPermission = 0;
  const stage = document.querySelector('#stage') as HTMLElement;

  const tell = (notice: Notice) => {
    const binding = (window as unknown as Record<string, (text: string) => void>)[tellName];
    // The main process listens a moment after the page has begun.
    if (binding) binding(JSON.stringify(notice));
    else setTimeout(tell, 5, notice);
  };

  function place(view: ViewElement, { bounds, isVisible, layer, background }: PlacedView): void {
    const { style } = view;
    if (bounds === 'all') {
      style.inset = '0';
      style.width = style.height = '100%';
    } else if (bounds) {
      style.left = `${bounds.x}px`;
      style.top = `${bounds.y}px`;
      style.width = `${bounds.width}px`;
      style.height = `${bounds.height}px`;
    }
    if (isVisible !== undefined) style.visibility = isVisible ? 'visible' : 'hidden';
    if (layer !== undefined) style.zIndex = String(layer);
    if (background !== undefined) style.background = background;
  }

  function addView(id: number, partition: string, address: string): ViewElement {
    const view = document.createElement('controlledframe') as ViewElement;
    view.className = 'view';
    view.partition = partition;
    view.addEventListener('newwindow', (event: any) => {
      event.preventDefault();
      tell({ tell: 'popup', id, url: event.targetUrl, features: event.name ?? '' });
      event.window.discard();
    });
    view.addEventListener('permissionrequest', (event: any) => {
      event.preventDefault();
      const request = ++lastPermission;
      permissions.set(request, event.request);
      const url = event.request.url ?? event.url ?? '';
      tell({ tell: 'permission', id, request, permission: event.permission, url });
    });
    view.addEventListener('consolemessage', (event: any) => {
      const { level, message, sourceId, line } = event.consoleMessage ?? event;
      tell({ tell: 'console', id, level, text: message, source: sourceId, line });
    });
    view.addEventListener('unresponsive', () => tell({ tell: 'unresponsive', id }));
    view.addEventListener('responsive', () => tell({ tell: 'responsive', id }));
    view.addEventListener('exit', (event: any) => tell({ tell: 'gone', id, reason: event.reason }));
    view.src = address;
    views.set(id, view);
    return view;
  }

  function run(command: Command): unknown {
    if (command.do === 'add-view') {
      const view = addView(command.id, command.partition, command.address);
      place(view, command.place);
      stage.append(view);
      return;
    }
    if (command.do === 'answer-permission') {
      const request = permissions.get(command.request);
      permissions.delete(command.request);
      if (command.isAllowed) request?.allow();
      else request?.deny();
      return;
    }
    const view = views.get(command.id);
    if (!view) return;
    switch (command.do) {
      case 'place-view':
        return place(view, command.place);
      case 'remove-view':
        views.delete(command.id);
        return view.remove();
      case 'focus-view':
        return view.focus();
      case 'zoom':
        return view.setZoom(command.factor);
      case 'mute':
        return view.setAudioMuted(command.isMuted);
    }
  }

  const tellSize = () =>
    tell({ tell: 'resized', width: stage.clientWidth, height: stage.clientHeight });
  new ResizeObserver(tellSize).observe(stage);
  const tellFocus = () => tell({ tell: 'focus', isFocused: document.hasFocus() });
  addEventListener('focus', tellFocus);
  addEventListener('blur', tellFocus);

  const scope = window as unknown as Record<string, unknown>;
  scope.run = run;
  for (const command of first.concat((scope.early as Command[]) ?? [])) run(command);
}
