import type { ProtocolSession } from '../browser/protocol.ts';
import type { PageFrame } from './frames.ts';
import type { PageScripts } from './page-script.ts';

const WORLD = 'bridge';
/** The function through which a page speaks that may not open a socket. */
export const BINDING = 'tellDesktop';

export interface ScriptHost {
  /** Makes a frame of its first message; undefined for a stranger. */
  acceptFrame(hello: string, write: (text: string) => void): PageFrame | undefined;
  attach(sessionId: string): ProtocolSession;
  /** Called for the page and for each frame that has a process of its own. */
  onProtocol(protocol: ProtocolSession): void;
}

/** Puts the scripts before those of the page, which still waits, and then lets it run. */
export function installScripts(
  protocol: ProtocolSession,
  scripts: PageScripts,
  host: ScriptHost,
): void {
  const pipes = new Map<number, PageFrame>();
  protocol.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
    if (name !== BINDING) return;
    const known = pipes.get(contextId);
    if (known) return known.receive(payload);
    const frame = host.acceptFrame(payload, (text) => {
      const expression = `receive(${JSON.stringify(text)})`;
      protocol.post('Runtime.evaluate', { contextId, expression });
    });
    if (!frame) return;
    pipes.set(contextId, frame);
    frame.onGone(() => pipes.delete(contextId));
  });
  protocol.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const attached = host.attach(sessionId);
    // The browser stops workers too, whoever asked for frames only.
    if (targetInfo.type === 'worker') attached.post('Runtime.runIfWaitingForDebugger');
    else installScripts(attached, scripts, host);
  });
  const endFrames = () => {
    for (const frame of [...pipes.values()]) frame.end();
  };
  // The next document may come under the same numbers.
  protocol.on('Runtime.executionContextsCleared', endFrames);
  protocol.onEnd(endFrames);
  // The browser holds a page that opens a window until that one has a debugger, which never comes: the
  // window is refused before. The opener itself can be told to go on.
  protocol.on('Page.windowOpen', () => protocol.post('Runtime.runIfWaitingForDebugger'));
  forgetConsole(protocol);
  host.onProtocol(protocol);

  protocol.post('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'iframe' }, { type: 'worker' }],
  });
  protocol.post('Inspector.enable');
  protocol.post('Page.enable');
  protocol.post('Runtime.enable');
  protocol.post('Runtime.addBinding', { name: BINDING, executionContextName: WORLD });
  protocol.post('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page });
  protocol.post('Page.addScriptToEvaluateOnNewDocument', {
    source: scripts.bridge,
    worldName: WORLD,
  });
  protocol.post('Runtime.runIfWaitingForDebugger');
}

/** Everything that a page logs would otherwise stay in its memory for us to look at. */
function forgetConsole(protocol: ProtocolSession): void {
  let timer: NodeJS.Timeout | undefined;
  protocol.on('Runtime.consoleAPICalled', () => {
    timer ??= setTimeout(() => {
      timer = undefined;
      protocol.post('Runtime.releaseObjectGroup', { objectGroup: 'console' });
    }, 1000);
  });
  protocol.onEnd(() => clearTimeout(timer));
}
