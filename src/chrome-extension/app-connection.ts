import { describeError } from '../common/errors.ts';
import { type AppConnectionStatus, saveConnectionStatus } from './connection-status.ts';
import { Refusal } from './refusal.ts';

/**
 * Functions for the app's requests, by method. The parameters are trusted, because the app has
 * proved its identity to the native messaging host.
 */
export type AppRequestHandlers = Readonly<Record<string, (parameters: never) => unknown>>;

/** The connection to the app, through its native messaging host. */
export interface AppConnection {
  readonly connected: boolean;
  /** Sends an event. It is lost if the app is not connected. */
  tell(event: string, data: object): void;
  /** Does nothing if the app is connected already. */
  connect(): Promise<void>;
}

export interface AppConnectionOptions {
  readonly methods: AppRequestHandlers;
  /** Called when the app has disconnected, or could not be reached. */
  readonly onLost: () => void;
}

type Port = chrome.runtime.Port;

const PROTOCOL = 2;
/** Delays after a connection that worked. An app that restarts is back within a few seconds. */
const RETRIES_MS = [1000, 2000, 4000, 8000];

export function createAppConnection({ methods, onLost }: AppConnectionOptions): AppConnection {
  let port: Port | undefined;
  let connecting = false;
  let welcomed = false;
  let retries: number[] = [];
  /** Reason why the app has rejected this extension. Cleared when the connection ends. */
  let refusal: AppConnectionStatus | undefined;

  async function respond(
    from: Port,
    id: number,
    method: string,
    parameters: object,
  ): Promise<void> {
    let response: object;
    try {
      const act = Object.hasOwn(methods, method) ? methods[method] : undefined;
      if (!act) throw new Refusal('unknown-method');
      response = { result: await act(parameters as never) };
    } catch (error) {
      const code = error instanceof Refusal ? error.code : 'extension-error';
      response = { error: { code, message: describeError(error) } };
    }
    // The app has already reported an error for requests of an earlier connection.
    if (from === port) from.postMessage({ type: 'response', id, ...response });
  }

  function handleMessage(from: Port, message: Record<string, unknown>): void {
    const { type, id, method, params = {} } = message;
    if (type === 'request') void respond(from, Number(id), String(method), Object(params));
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
      opened.onMessage.addListener((message) => handleMessage(opened, Object(message)));
      opened.onDisconnect.addListener(() => {
        // Read the error, because Chrome otherwise reports it as a fault of the extension.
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

/** Reads the name from a file that the app writes into the extension's folder. */
async function readHostName(): Promise<string> {
  const response = await fetch(chrome.runtime.getURL('desk-config.json'));
  return (await response.json()).hostName;
}

/** Returns the id of this Chrome profile, which is created once. */
async function readProfileId(): Promise<string> {
  return navigator.locks.request('profile', async () => {
    const { profileId } = await chrome.storage.local.get<{ profileId?: string }>('profileId');
    if (profileId) return profileId;
    const made = crypto.randomUUID();
    await chrome.storage.local.set({ profileId: made });
    return made;
  });
}

/**
 * Reloads the extension, because a newer app has updated its folder. Happens only once for each
 * version.
 */
async function reloadOnce({ reason, expectedExtensionVersion }: Record<string, unknown>) {
  if (reason !== 'extension-outdated' && reason !== 'protocol-mismatch') return;
  const { reloadedFor } = await chrome.storage.local.get('reloadedFor');
  if (reloadedFor === expectedExtensionVersion) return;
  await chrome.storage.local.set({ reloadedFor: expectedExtensionVersion });
  chrome.runtime.reload();
}
