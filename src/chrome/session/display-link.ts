import { errorClassOf } from '../../common/errors.ts';
import { isCount, isOneOf, isRecord, isText } from '../../common/records.ts';
import { type AgentBrowserLog, isSessionId } from '../../page-automation/index.ts';
import { CHROME_CONFIRM_ANSWERS } from '../confirmation.ts';
import type { ChromeConnection, ChromeConnections, ChromeEvent } from '../connection.ts';
import {
  CHROME_DISPLAY_ACTIONS,
  type ChromeDisplayEvent,
  type ChromeInputHints,
  INPUT_VIEWS,
} from '../display.ts';
import { chromeUnavailable } from '../tabs/tab-errors.ts';
import type { ChromeOperations } from './operations.ts';

export interface ChromeDisplayLinkOptions {
  readonly connections: ChromeConnections;
  readonly operations: Pick<
    ChromeOperations,
    'snapshot' | 'handleEvent' | 'tabRemoved' | 'disconnected' | 'onChange'
  >;
  readonly log: AgentBrowserLog;
}

const PUSH_MS = 5000;

/**
 * Sends the extension what it has to show, and passes on what the user does there. Returns a
 * function that ends it.
 */
export function createChromeDisplayLink(options: ChromeDisplayLinkOptions): () => void {
  const { connections, operations, log } = options;
  const watched = new WeakSet<ChromeConnection>();
  let scheduled = false;
  let hasEnded = false;
  let lastFailure: string | undefined;

  /** Sends all changes of one moment together. */
  function schedule(): void {
    if (scheduled || hasEnded) return;
    scheduled = true;
    queueMicrotask(() => {
      scheduled = false;
      if (!hasEnded) void push();
    });
  }

  async function push(): Promise<void> {
    const connection = connections.current();
    if (!connection || connection.closed) return;
    watch(connection);
    try {
      const snapshot = { ...operations.snapshot() };
      await connection.request('display.sync', snapshot, AbortSignal.timeout(PUSH_MS));
      lastFailure = undefined;
    } catch (error) {
      const failure = errorClassOf(error);
      if (failure !== lastFailure) log('display push failed', failure);
      lastFailure = failure;
    }
  }

  function watch(connection: ChromeConnection): void {
    if (watched.has(connection)) return;
    watched.add(connection);
    connection.onEvent((event) => {
      if (hasEnded) return;
      const { tabId } = Object(event.data);
      if (event.name === 'tabs.removed' && isCount(tabId)) operations.tabRemoved(tabId);
      const parsed = parseChromeDisplayEvent(event);
      if (parsed) operations.handleEvent(parsed);
    });
    connection.onClose(() => {
      if (!hasEnded) operations.disconnected(() => chromeUnavailable('extension-not-connected'));
    });
  }

  const stops = [
    operations.onChange(schedule),
    connections.onConnection((connection) => {
      watch(connection);
      schedule();
    }),
  ];
  return () => {
    hasEnded = true;
    for (const stop of stops) stop();
  };
}

const LONGEST_CONFIRMATION_ID = 128;

/** Returns undefined for events that are invalid, or not about the display. */
export function parseChromeDisplayEvent({
  name,
  data,
}: ChromeEvent): ChromeDisplayEvent | undefined {
  if (!isRecord(data)) return undefined;
  const { sessionId, tabId, action, id, answer } = data;
  if (name === 'user.input') {
    if (!isCount(tabId)) return undefined;
    const input = data.kind === 'key' ? 'key' : 'pointer';
    return { kind: 'user-input', tabId, input, hints: inputHintsOf(data) };
  }
  if (!isSessionId(sessionId)) return undefined;
  switch (name) {
    case 'display.control':
      return isOneOf(CHROME_DISPLAY_ACTIONS, action)
        ? { kind: 'control', sessionId, action }
        : undefined;
    case 'display.reveal':
      return { kind: 'reveal', sessionId };
    case 'confirm.answer': {
      const isId = isText(id) && id !== '' && id.length <= LONGEST_CONFIRMATION_ID;
      return isId && isOneOf(CHROME_CONFIRM_ANSWERS, answer)
        ? { kind: 'confirm', sessionId, id, answer }
        : undefined;
    }
    default:
      return undefined;
  }
}

function inputHintsOf(data: Readonly<Record<string, unknown>>): ChromeInputHints {
  const { view, agent, ownPress, shown } = data;
  return {
    ...(isOneOf(INPUT_VIEWS, view) && { view }),
    ...(agent === true && { agent }),
    ...(ownPress === true && { ownPress }),
    ...(typeof shown === 'boolean' && { shown }),
  };
}
