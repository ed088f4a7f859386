// Bluetooth LE. The browser refuses it in views, so it runs in a window's compositor.
import type { Compositor } from '../compositor/compositor.ts';
import type {
  Bluetooth,
  BluetoothEvents,
  BluetoothPeripheral,
  BluetoothStep,
} from '../interface.ts';
import { Listeners } from '../listeners.ts';
import { callSource } from '../messages/page-script.ts';
import { runBluetoothStep } from './bluetooth-page.ts';

const binding = 'tellBluetooth';
const selectTimeoutMs = 15_000;

export class CompositorBluetooth extends Listeners<BluetoothEvents> implements Bluetooth {
  readonly #findCompositor: () => Compositor;
  #compositor: Compositor | undefined;
  /** The browser has one chooser at a time. */
  #lastChooser: Promise<unknown> = Promise.resolve();

  constructor(findCompositor: () => Compositor) {
    super();
    this.#findCompositor = findCompositor;
  }

  async scan(
    options: object,
    onFound: (devices: BluetoothPeripheral[]) => void,
    signal: AbortSignal,
  ) {
    await this.#runChooser({ options }, signal, (devices) => void onFound(devices)).catch(
      (error) => {
        if (!signal.aborted) throw error;
      },
    );
  }

  async select(deviceId: string, options: object): Promise<string> {
    const name = await this.#runChooser(
      { deviceId, options },
      AbortSignal.timeout(selectTimeoutMs),
      (devices) => devices.find((one) => one.deviceId === deviceId),
    );
    return `${name}`;
  }

  async run(step: BluetoothStep | 'request', args: object): Promise<unknown> {
    const compositor = await this.#attach();
    const { result, exceptionDetails } = await compositor.command('Runtime.evaluate', {
      expression: callSource(runBluetoothStep, binding, step, args),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description?.split('\n')[0]);
    return result.value;
  }

  #runChooser(
    args: object,
    signal: AbortSignal,
    pick: (devices: BluetoothPeripheral[]) => BluetoothPeripheral | undefined,
  ): Promise<unknown> {
    const done = this.#lastChooser.then(async () => {
      signal.throwIfAborted();
      const compositor = await this.#attach();
      let id: string | undefined;
      let isAnswered = false;
      // Answering a prompt twice ends the browser.
      const answer = (deviceId?: string) => {
        if (isAnswered || !id) return;
        isAnswered = true;
        const method = deviceId ? 'DeviceAccess.selectPrompt' : 'DeviceAccess.cancelPrompt';
        compositor.command(method, { id, deviceId }).catch(() => {});
      };
      const cancel = () => answer();
      const stop = compositor.onProtocolEvent('DeviceAccess.deviceRequestPrompted', (prompt) => {
        id = prompt.id;
        if (signal.aborted) return cancel();
        const devices: { id: string; name: string }[] = prompt.devices;
        const chosen = pick(devices.map(({ id: deviceId, name }) => ({ deviceId, name })));
        if (chosen) answer(chosen.deviceId);
      });
      signal.addEventListener('abort', cancel);
      return this.run('request', args).finally(() => {
        stop();
        signal.removeEventListener('abort', cancel);
      });
    });
    this.#lastChooser = done.catch(() => {});
    return done;
  }

  async #attach(): Promise<Compositor> {
    if (this.#compositor?.isClosed === false) return this.#compositor;
    const compositor = this.#findCompositor();
    this.#compositor = compositor;
    await Promise.all([
      compositor.command('DeviceAccess.enable'),
      compositor.command('Runtime.addBinding', { name: binding }),
    ]);
    compositor.onProtocolEvent('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === binding) this.emit('device-event', JSON.parse(payload));
    });
    return compositor;
  }
}
