import { createParser } from 'eventsource-parser';
import { type AppServerAccess, openAppServerStream } from '../../account/index.ts';
import { discardBody } from '../../common/discard-body.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { withTimeout } from '../../common/with-timeout.ts';

/** Why an event stream ended. */
export type StreamEnd =
  /** The server did not respond, or something in between did in its place. */
  | 'offline'
  /** The response was not an event stream. */
  | 'refused'
  | 'signed-out'
  /** The stream was open and then closed or failed. */
  | 'ended';

export interface EventStreamOptions {
  readonly access: AppServerAccess;
  /** The workspace's name in URLs. */
  readonly slug: string;
  /** Aborted when the stream is no longer needed. */
  readonly signal: AbortSignal;
  /** `serverTime` is undefined if the response has no valid date. */
  readonly onOpened: (serverTime: number | undefined) => void;
  /** Called when data that a page may show has changed. `refreshTargetOf` parses the notice. */
  readonly onNotice: (data: string) => void;
  readonly log: Log;
}

/**
 * Timeout for a stream without any data, not even a comment from the server: its connection is
 * dead.
 */
const IDLE_TIMEOUT_MS = 30_000;
/** The server may lose a subscription without closing the stream, so quiet streams are reopened. */
const NO_NOTICE_TIMEOUT_MS = 600_000;
const NOTICE_EVENT = 'read.invalidated';
/** Limit for one event. A notice is one short line of JSON, so a longer event is an error. */
const MAX_EVENT_LENGTH = 1_000_000;

/** Opens the server's event stream and follows it until it ends. Never rejects. */
export async function followEvents(options: EventStreamOptions): Promise<StreamEnd> {
  const { access, slug, signal, log } = options;
  const connection = new AbortController();
  let opened = false;
  try {
    return await withTimeout(
      { milliseconds: IDLE_TIMEOUT_MS, exceeded: timeoutError, signal },
      async (timeoutSignal, restartTimeout) => {
        const result = await openAppServerStream(access, {
          path: ['events'],
          headers: { accept: 'text/event-stream', 'cache-control': 'no-cache' },
          workspaceSlug: slug,
          signal: AbortSignal.any([timeoutSignal, connection.signal]),
          alive: () => !signal.aborted,
        });
        if (result.kind === 'signed-out') return 'signed-out';
        if (result.kind === 'unreachable') return 'offline';
        const { response } = result;
        if (!isEventStream(response)) {
          log(`live stream refused: status ${response.status}`);
          discardBody(response);
          return response.status === 401 ? 'signed-out' : 'refused';
        }
        timeoutSignal.throwIfAborted();
        opened = true;
        restartTimeout();
        options.onOpened(Date.parse(response.headers.get('date') ?? '') || undefined);
        await readEvents(options, response, restartTimeout);
        return 'ended';
      },
    );
  } catch (error) {
    if (!opened) return 'offline';
    if (!signal.aborted) log(`live stream dropped: ${errorClassOf(error)}`);
    return 'ended';
  } finally {
    connection.abort();
  }
}

const timeoutError = () => new DOMException('Nothing came for too long.', 'TimeoutError');

function isEventStream({ ok, body, headers }: Response): boolean {
  const type = headers.get('content-type') ?? '';
  return ok && body !== null && type.toLowerCase().startsWith('text/event-stream');
}

/** Settles when the server ends the stream. */
function readEvents(
  { onNotice, log }: EventStreamOptions,
  { body }: Response,
  restartTimeout: () => void,
): Promise<void> {
  const noNoticeError = () => {
    log(`live stream announced nothing for ${NO_NOTICE_TIMEOUT_MS / 1000} s; reopening`);
    return timeoutError();
  };
  return withTimeout(
    { milliseconds: NO_NOTICE_TIMEOUT_MS, exceeded: noNoticeError },
    async (_, restartNoticeTimeout) => {
      const events = createParser({
        maxBufferSize: MAX_EVENT_LENGTH,
        onEvent({ event, data }) {
          if (event !== NOTICE_EVENT) return;
          restartNoticeTimeout();
          onNotice(data);
        },
        onError(error) {
          if (error.type === 'max-buffer-size-exceeded') throw error;
        },
      });
      const decoder = new TextDecoder();
      for await (const chunk of body ?? []) {
        restartTimeout();
        events.feed(decoder.decode(chunk, { stream: true }));
      }
    },
  );
}
