import type { Placement } from './commands.ts';

/** Renders the title bars of views that stand in for popup windows. Runs in the compositor. */
export function createCaptions(stage: HTMLElement, onClose: (id: number) => void) {
  const captions = new Map<number, HTMLElement>();

  function create(id: number, closeLabel: string): HTMLElement {
    const caption = document.createElement('div');
    caption.className = 'caption';
    const button = document.createElement('button');
    button.textContent = '✕';
    button.ariaLabel = button.title = closeLabel;
    button.onclick = () => onClose(id);
    caption.append(document.createElement('span'), button);
    stage.append(caption);
    captions.set(id, caption);
    return caption;
  }

  function remove(id: number): void {
    captions.get(id)?.remove();
    captions.delete(id);
  }

  function place(id: number, { caption, bounds, layer }: Placement, closeLabel: string): void {
    if (caption === undefined || bounds === 'all') {
      remove(id);
      return;
    }
    const element = captions.get(id) ?? create(id, closeLabel);
    (element.firstChild as HTMLElement).textContent = caption;
    for (const [name, value] of Object.entries(bounds)) {
      element.style.setProperty(`--${name}`, `${value}px`);
    }
    element.style.zIndex = String(layer);
  }

  return { place, remove };
}
