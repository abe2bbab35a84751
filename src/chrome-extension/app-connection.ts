import { describeError } from '../common/errors.ts';
import { type AppConnectionStatus, saveConnectionStatus } from './connection-status.ts';
import { Refusal } from './refusal.ts';

/** The app's requests, each by its name. What they bring comes from the app itself, which has proved who it is. */
export type AppRequestHandlers = Readonly<Record<string, (parameters: never) => unknown>>;

/** The way to the app, through the program that it has told Chrome of. */
export interface AppConnection {
  readonly connected: boolean;
  /** Lost when the app is not there. */
  tell(event: string, data: object): void;
  /** Does nothing while there is a connection. */
  connect(): Promise<void>;
}

export interface AppConnectionOptions {
  readonly methods: AppRequestHandlers;
  /** The app has gone, or has never been there. */
  readonly onLost: () => void;
}

type Port = chrome.runtime.Port;

const PROTOCOL = 2;
/** After a connection that served: an app that starts anew is there again in a few seconds. */
const RETRIES_MS = [1000, 2000, 4000, 8000];

export function createAppConnection({ methods, onLost }: AppConnectionOptions): AppConnection {
  let port: Port | undefined;
  let connecting = false;
  let welcomed = false;
  let retries: number[] = [];
  /** Why the app sends this extension away, until the connection ends. */
  let refusal: AppConnectionStatus | undefined;

  async function answer(from: Port, id: number, method: string, parameters: object): Promise<void> {
    let response: object;
    try {
      const act = Object.hasOwn(methods, method) ? methods[method] : undefined;
      if (!act) throw new Refusal('unknown-method');
      response = { result: await act(parameters as never) };
    } catch (error) {
      const code = error instanceof Refusal ? error.code : 'extension-error';
      response = { error: { code, message: describeError(error) } };
    }
    // Whoever asked over a connection that is gone has been told so.
    if (from === port) from.postMessage({ type: 'response', id, ...response });
  }

  function hear(from: Port, message: Record<string, unknown>): void {
    const { type, id, method, params = {} } = message;
    if (type === 'request') void answer(from, Number(id), String(method), Object(params));
    if (type === 'welcome') {
      welcomed = true;
      retries = [...RETRIES_MS];
      void saveConnectionStatus('connected');
      void chrome.storage.local.remove('reloadedFor');
    }
    if (type === 'rejected') {
      refusal = message.reason === 'busy' ? 'busy' : 'outdated';
      void reloadOnce(message);
    }
  }

  async function connect(): Promise<void> {
    if (port || connecting) return;
    connecting = true;
    try {
      const [hostName, profileId] = await Promise.all([readHostName(), readProfileId()]);
      const opened = chrome.runtime.connectNative(hostName);
      port = opened;
      opened.onMessage.addListener((message) => hear(opened, Object(message)));
      opened.onDisconnect.addListener(() => {
        // Read, or Chrome lists it among the extension's faults.
        void chrome.runtime.lastError;
        port = undefined;
        welcomed = false;
        void saveConnectionStatus(refusal ?? 'absent');
        refusal = undefined;
        onLost();
        const pause = retries.shift();
        if (pause !== undefined) setTimeout(connect, pause);
      });
      opened.postMessage({
        type: 'hello',
        protocol: PROTOCOL,
        extensionVersion: chrome.runtime.getManifest().version,
        chromeVersion: /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1],
        profileId,
      });
    } finally {
      connecting = false;
    }
  }

  return Object.freeze<AppConnection>({
    get connected() {
      return welcomed;
    },
    tell(name, data) {
      if (welcomed) port?.postMessage({ type: 'event', name, data });
    },
    connect,
  });
}

/** The app writes it into the extension's folder. */
async function readHostName(): Promise<string> {
  const response = await fetch(chrome.runtime.getURL('desk-config.json'));
  return (await response.json()).hostName;
}

/** Made once for each of the person's profiles. */
async function readProfileId(): Promise<string> {
  return navigator.locks.request('profile', async () => {
    const { profileId } = await chrome.storage.local.get<{ profileId?: string }>('profileId');
    if (profileId) return profileId;
    const made = crypto.randomUUID();
    await chrome.storage.local.set({ profileId: made });
    return made;
  });
}

/** A newer app has put a newer version into the folder. When that does not help, nothing is tried again. */
async function reloadOnce({ reason, expectedExtensionVersion }: Record<string, unknown>) {
  if (reason !== 'extension-outdated' && reason !== 'protocol-mismatch') return;
  const { reloadedFor } = await chrome.storage.local.get('reloadedFor');
  if (reloadedFor === expectedExtensionVersion) return;
  await chrome.storage.local.set({ reloadedFor: expectedExtensionVersion });
  chrome.runtime.reload();
}
