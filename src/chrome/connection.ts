import type { Unsubscribe } from '../common/signal.ts';

export interface ChromeConnectionInfo {
  readonly chromeVersion: string;
  readonly extensionVersion: string;
  readonly profileId: string;
  /** The one that we ship, or the one from Chrome's store. */
  readonly copy: 'offline' | 'store';
}

export interface ChromeEvent {
  readonly name: string;
  readonly data: unknown;
}

/** The extension in the person's Chrome, as long as it is there. */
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

/** The extension has refused, or could not be asked. */
export class ChromeBridgeRequestError extends Error {
  override readonly name = 'ChromeBridgeRequestError';
  /** "extension-disconnected", "aborted", "request-too-large", or the extension's own. */
  readonly code: string;

  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

/** Where everybody gets the connection. */
export interface ChromeConnections {
  current(): ChromeConnection | undefined;
  onConnection(listener: (connection: ChromeConnection) => void): Unsubscribe;
}
