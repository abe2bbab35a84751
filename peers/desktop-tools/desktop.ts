import { join } from 'node:path';
import { type Answer, type StandInRequest, startStandIn } from '../common/stand-in.ts';

/**
 * The desktop around the app, where there is none or where a test wants to answer for it: what the
 * app opens, shows and asks for by the system's own tools arrives here.
 */
export interface Desktop {
  /** What the app must find in its environment. */
  readonly environment: Readonly<Record<string, string>>;
  readonly calls: readonly DesktopCall[];
  stop(): Promise<void>;
}

const OPERATIONS = ['open-external', 'open-path', 'pick-folder', 'show-error'] as const;

export interface DesktopCall {
  readonly operation: (typeof OPERATIONS)[number];
  readonly values: readonly string[];
}

/** `answer` gives the tool's output: the picked folder, or why a path could not be opened. */
export async function startDesktop(
  answer: (call: DesktopCall) => string = () => '',
): Promise<Desktop> {
  const calls: DesktopCall[] = [];
  const take = (operation: DesktopCall['operation'], { body }: StandInRequest): Answer => {
    const call = { operation, values: Array.isArray(body.values) ? body.values.map(String) : [] };
    calls.push(call);
    return { body: answer(call) };
  };
  const server = await startStandIn({
    name: 'orvane-desktop-tools',
    routes: Object.fromEntries(
      OPERATIONS.map((operation) => [`POST /${operation}`, (request) => take(operation, request)]),
    ),
    scenarios: {},
  });
  return Object.freeze({
    environment: {
      ORVANE_DESKTOP_TOOLS: join(import.meta.dirname, 'tool.mjs'),
      DESKTOP_TOOLS_ORIGIN: server.origin,
    },
    calls,
    stop: server.stop,
  });
}
