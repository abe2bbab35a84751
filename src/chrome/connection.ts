import type { Unsubscribe } from '../common/signal.ts';

export interface ChromeConnectionInfo {
  readonly chromeVersion: string;
  readonly extensionVersion: string;
  readonly profileId: string;
  /** Source of the extension: shipped with the app, or installed from the Chrome Web Store. */
  readonly copy: 'offline' | 'store';
}

export interface ChromeEvent {
  readonly name: string;
  readonly data: unknown;
}

/** One connection to the extension in the user's Chrome. */
export interface ChromeConnection {
  readonly info: ChromeConnectionInfo;
  readonly closed: boolean;
  /** Rejects with a `ChromeBridgeRequestError`. */
  request(
    method: string,
    parameters?: Readonly<Record<string, unknown>>,
    signal?: AbortSignal,
  ): Promise<unknown>;
  onEvent(listener: (event: ChromeEvent) => void): Unsubscribe;
  onClose(listener: () => void): Unsubscribe;
  close(): void;
}

/** Thrown when the extension has refused a request or could not be reached. */
export class ChromeBridgeRequestError extends Error {
  override readonly name = 'ChromeBridgeRequestError';
  /** "extension-disconnected", "aborted", "request-too-large", or a code of the extension. */
  readonly code: string;

  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

/** Provides the current connection to the extension. */
export interface ChromeConnections {
  current(): ChromeConnection | undefined;
  onConnection(listener: (connection: ChromeConnection) => void): Unsubscribe;
}
