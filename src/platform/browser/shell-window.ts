import { randomUUID } from 'node:crypto';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { BrowserProcess } from './browser-process.ts';
import type { ProtocolSession } from './protocol.ts';
import {
  parseShellEvent,
  type ShellEvent,
  type ShellOperations,
  type ShellOptions,
} from './shell-channel.ts';
import { SHELL_HOST, SHELL_ORIGIN, VIEW_ADDRESS } from './shell-server.ts';
import type { Targets } from './targets.ts';

/** A window of the browser with the shell page in it, and the view that the shell page holds. */
export interface ShellWindow {
  readonly windowId: number;
  readonly targetId: string;
  readonly shell: ProtocolSession;
  readonly view: ProtocolSession;
  /** The view's main frame. */
  readonly viewFrameId: string;
  systemDark(): boolean;
  onEvent(listener: (event: ShellEvent) => void): Unsubscribe;
  call<Name extends keyof ShellOperations>(
    name: Name,
    ...values: Parameters<ShellOperations[Name]>
  ): Promise<Awaited<ReturnType<ShellOperations[Name]>>>;
}

export interface ShellWindowsOptions {
  readonly process: BrowserProcess;
  readonly targets: Targets;
  readonly shellScript: string;
  readonly name: string;
  readonly titleBar: boolean;
}

const OPEN_LIMIT = 60_000;
/** A window's page, as it begins and as it stays. The installation loads the same address unseen. */
const WINDOW_TYPES = ['page', 'app'];

/** Opens windows, each with its shell page and the view in it. */
export function createShellWindows(options: ShellWindowsOptions) {
  const { process, targets } = options;
  const { connection, ended } = process;
  const { browser } = connection;
  const opened = new Set<string>();
  let latest: Promise<unknown> = Promise.resolve();

  async function open(): Promise<ShellWindow> {
    const limit = AbortSignal.any([ended, AbortSignal.timeout(OPEN_LIMIT)]);
    const target = await launch(limit);
    const shell = await connection.attach(target);
    const viewAddress = VIEW_ADDRESS + randomUUID();
    const { name, titleBar } = options;
    const shellOptions: ShellOptions = { name, titleBar, viewAddress };

    const events = createSignal<[ShellEvent]>(() => {});
    let systemDark = false;
    shell.on('Runtime.bindingCalled', ({ payload }) => {
      const event = parseShellEvent(payload);
      if (event.type === 'system-theme') systemDark = event.dark;
      events.emit(event);
    });
    shell.tell('Page.enable');
    shell.tell('Runtime.enable');
    shell.tell('Runtime.addBinding', { name: 'tellProcess' });
    shell.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: whenShellStands(options.shellScript, shellOptions),
      runImmediately: true,
    });
    const view = await Promise.race([
      targets.find(({ url }) => url === viewAddress, limit),
      shell.ended.then(() => undefined),
    ]);
    if (!view) throw new Error('The window was closed while it opened.');
    const [viewSession, { windowId }] = await Promise.all([
      connection.attach(view.targetId),
      browser.send('Browser.getWindowForTarget', { targetId: target }),
    ]);

    return {
      windowId,
      targetId: target,
      shell,
      view: viewSession,
      viewFrameId: view.targetId,
      systemDark: () => systemDark,
      onEvent: events.subscribe,
      async call(operation, ...values) {
        const written = values.map((value) => JSON.stringify(value));
        const { result, exceptionDetails } = await shell.send('Runtime.evaluate', {
          expression: `shell.${operation}(${written.join()})`,
          awaitPromise: true,
          returnByValue: true,
          userGesture: true,
        });
        if (!exceptionDetails) return result.value;
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      },
    };
  }

  /** Answers the new shell page's target, which is there before the launch is called done. */
  async function launch(limit: AbortSignal): Promise<string> {
    const app = { manifestId: SHELL_ORIGIN };
    const launched = browser.send('PWA.launch', app).catch(async () => {
      // Once in a profile's life.
      const installUrlOrBundleUrl = `http://${SHELL_HOST}`;
      await browser.send('PWA.install', { ...app, installUrlOrBundleUrl });
      await browser.send('PWA.launch', app);
    });
    const found = targets.find(
      ({ url, type, targetId }) =>
        url.startsWith(SHELL_ORIGIN) && WINDOW_TYPES.includes(type) && !opened.has(targetId),
      limit,
    );
    const { targetId } = await Promise.race([found, launched.then(() => found)]);
    opened.add(targetId);
    return targetId;
  }

  return {
    /** One after the other: a new window is known only by being new. */
    open(): Promise<ShellWindow> {
      const opening = latest.then(open);
      latest = opening.catch(() => undefined);
      return opening;
    },
  };
}

/** The window's first document is an empty one, and the shell page itself may be half read. */
function whenShellStands(script: string, options: ShellOptions): string {
  return `if (location.protocol === 'isolated-app:') {
    const run = () => ((options) => {${script}})(${JSON.stringify(options)});
    if (document.body) run();
    else document.addEventListener('DOMContentLoaded', run);
  }`;
}
