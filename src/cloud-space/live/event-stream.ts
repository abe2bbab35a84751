import { createParser } from 'eventsource-parser';
import { type AppServerAccess, authorizedScope, sendAuthorized } from '../../account/index.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { NetworkFetch } from '../../platform/index.ts';

/** How an attempt to follow the server's notices came to its end. */
export type StreamEnd =
  /** No answer came. */
  | 'offline'
  /** The answer was no stream of events. */
  | 'refused'
  | 'signed-out'
  /** It was open, and is no longer. */
  | 'ended';

export interface EventStreamOptions {
  readonly access: Pick<AppServerAccess, 'appOrigin' | 'session'> & {
    readonly fetch: NetworkFetch;
  };
  /** The workspace. */
  readonly slug: string;
  /** Fired when nobody follows it any more. */
  readonly signal: AbortSignal;
  readonly onOpened: () => void;
  /** Something that pages show may have changed. */
  readonly onNotice: (data: string) => void;
  readonly log: Log;
}

/** A server that says nothing for so long, not even that it is there, has gone. */
const IDLE_MS = 30_000;
/** One that never has news may have forgotten whom it tells. */
const SILENCE_MS = 600_000;
const NOTICE = 'read.invalidated';
/** Notices have no content: they are a line of JSON. */
const LONGEST_EVENT = 1_000_000;

/** Never fails. */
export async function followEvents(options: EventStreamOptions): Promise<StreamEnd> {
  const { signal, log } = options;
  const connection = new AbortController();
  let opened = false;
  try {
    return await withTimeout({ milliseconds: IDLE_MS, exceeded, signal }, async (end, goesOn) => {
      const response = await requestEvents(options, AbortSignal.any([end, connection.signal]));
      if (!response) return 'signed-out';
      if (!isEventStream(response)) {
        log(`live stream refused: status ${response.status}`);
        await response.body?.cancel().catch(() => undefined);
        return response.status === 401 ? 'signed-out' : 'refused';
      }
      end.throwIfAborted();
      opened = true;
      goesOn();
      options.onOpened();
      await readEvents(options, response, goesOn);
      return 'ended';
    });
  } catch (error) {
    if (!opened) return 'offline';
    if (!signal.aborted) log(`live stream dropped: ${errorClassOf(error)}`);
    return 'ended';
  } finally {
    connection.abort();
  }
}

const exceeded = () => new DOMException('Nothing came for too long.', 'TimeoutError');

/** Nothing when the person is not signed in there any more. */
async function requestEvents(
  { access, slug, signal }: EventStreamOptions,
  end: AbortSignal,
): Promise<Response | undefined> {
  const { appOrigin, session, fetch } = access;
  const scope = authorizedScope(session, appOrigin, () => !signal.aborted);
  if (scope?.slug !== slug) return undefined;
  const result = await sendAuthorized<Response>({
    session,
    stillCurrent: scope.stillCurrent,
    send: (token) =>
      fetch(scope.url('/events'), {
        signal: end,
        headers: {
          authorization: `Bearer ${token}`,
          accept: 'text/event-stream',
          'cache-control': 'no-cache',
        },
      }),
    unauthorized: ({ status }) => status === 401,
    release: ({ body }) => void body?.cancel().catch(() => undefined),
  });
  return result.kind === 'answered' ? result.answer : undefined;
}

function isEventStream({ ok, body, headers }: Response): boolean {
  const type = headers.get('content-type') ?? '';
  return ok && body !== null && type.toLowerCase().startsWith('text/event-stream');
}

/** Settles when the server ends the stream. */
function readEvents(
  { onNotice, log }: EventStreamOptions,
  { body }: Response,
  goesOn: () => void,
): Promise<void> {
  const silent = () => {
    log(`live stream announced nothing for ${SILENCE_MS / 1000} s; reopening`);
    return exceeded();
  };
  return withTimeout({ milliseconds: SILENCE_MS, exceeded: silent }, async (_, hasNews) => {
    const events = createParser({
      maxBufferSize: LONGEST_EVENT,
      onEvent({ event, data }) {
        if (event !== NOTICE) return;
        hasNews();
        onNotice(data);
      },
      onError(error) {
        if (error.type === 'max-buffer-size-exceeded') throw error;
      },
    });
    const decoder = new TextDecoder();
    for await (const piece of body ?? []) {
      goesOn();
      events.feed(decoder.decode(piece, { stream: true }));
    }
  });
}
