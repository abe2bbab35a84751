import { join } from 'node:path';
import { type StandInRequest, type StandInResponse, startStandIn } from '../common/stand-in.ts';

/**
 * The desktop around the app, where there is none or where a test wants to answer for it: what the
 * app opens, shows and asks for by the system's own tools arrives here.
 */
export interface Desktop {
  /** What the app must find in its environment. */
  readonly environment: Readonly<Record<string, string>>;
  readonly calls: readonly DesktopCall[];
  /** The person's answer from now on; without paths they close the dialog. */
  choose(dialog: DesktopCall['operation'], ...paths: readonly string[]): void;
  /** From now on it does not work, for this reason. */
  fail(operation: DesktopCall['operation'], reason: string): void;
  stop(): Promise<void>;
}

const OPERATIONS = [
  'open-external',
  'open-path',
  'reveal-path',
  'trash-path',
  'pick-file',
  'pick-files',
  'pick-folder',
  'pick-folders',
  'pick-save-path',
  'show-error',
  'run-tool',
  'start-tool',
] as const;

export interface DesktopCall {
  readonly operation: (typeof OPERATIONS)[number];
  readonly values: readonly string[];
}

/** `onCall` hears of each call as it comes. */
export async function startDesktop(
  onCall: (call: DesktopCall) => void = () => {},
): Promise<Desktop> {
  const calls: DesktopCall[] = [];
  const choices = new Map<string, readonly string[]>();
  const failures = new Map<string, string>();
  const take = (operation: DesktopCall['operation'], { body }: StandInRequest): StandInResponse => {
    const call = { operation, values: Array.isArray(body.values) ? body.values.map(String) : [] };
    // Of those a person sees nothing.
    if (!operation.endsWith('-tool')) {
      calls.push(call);
      onCall(call);
    }
    const failure = failures.get(operation);
    if (failure !== undefined) return { status: 500, body: failure };
    // The app names what it wants to find between two paths.
    return { body: (choices.get(operation) ?? []).join(call.values[1]) };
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
    choose: (dialog: string, ...paths: readonly string[]) => void choices.set(dialog, paths),
    fail: (operation: string, reason: string) => void failures.set(operation, reason),
    stop: server.stop,
  });
}
