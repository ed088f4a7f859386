import type { ProtocolSession } from '../browser/protocol.ts';
import type { PageFrame } from './frames.ts';
import type { PageScripts } from './page-script.ts';

/** Its scripts share the document with the page's own, but no variables. */
export const SCRIPT_WORLD = 'bridge';
/** The debugger binding used by pages that cannot open a socket. */
export const BINDING = 'tellDesktop';

interface ScriptHost {
  /** A popup's first document starts before our commands reach it, so the scripts run late there. */
  isRunning: boolean;
  /** Creates a frame from its handshake message; undefined if the token is unknown. */
  acceptFrame(hello: string, write: (text: string) => void): PageFrame | undefined;
  attach(sessionId: string): ProtocolSession;
  /** Called for the page and for each frame that has a process of its own. */
  onProtocol(protocol: ProtocolSession): void;
}

/** Installs our scripts in the paused page, ahead of its own, and then resumes it. */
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
    // The browser also pauses new workers, even when asked to pause only frames.
    if (targetInfo.type === 'worker') attached.post('Runtime.runIfWaitingForDebugger');
    else installScripts(attached, scripts, { ...host, isRunning: false });
  });
  const endFrames = () => {
    for (const frame of [...pipes.values()]) frame.end();
  };
  // The next document may reuse the same context ids.
  protocol.on('Runtime.executionContextsCleared', endFrames);
  protocol.onEnd(endFrames);
  // `window.open` pauses the opener until the new window has a debugger. That window may be refused,
  // so the opener must be resumed explicitly.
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
  protocol.post('Runtime.addBinding', { name: BINDING, executionContextName: SCRIPT_WORLD });
  const runImmediately = host.isRunning;
  protocol.post('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page, runImmediately });
  protocol.post('Page.addScriptToEvaluateOnNewDocument', {
    source: scripts.bridge,
    worldName: SCRIPT_WORLD,
    runImmediately,
  });
  protocol.post('Runtime.runIfWaitingForDebugger');
}

/** With a debugger attached, every logged object would otherwise stay in the page's memory. */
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
