import { join } from 'node:path';
import { type StandInRequest, type StandInResponse, startStandIn } from '../common/stand-in.ts';

/**
 * Replaces the system's tools by which the app opens addresses, shows dialogs and so on: for tests,
 * and where there is no display.
 */
export interface Desktop {
  /** The variables that the app needs in its environment. */
  readonly environment: Readonly<Record<string, string>>;
  readonly calls: readonly DesktopCall[];
  /** Sets what the user chooses in the dialog from now on. Without paths, they cancel it. */
  choose(dialog: DesktopCall['operation'], ...paths: readonly string[]): void;
  /** Makes the operation fail from now on, for this reason. */
  fail(operation: DesktopCall['operation'], reason: string): void;
  stop(): Promise<void>;
}

const OPERATIONS = [
  'open-external',
  'open-user-browser',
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

/**
 * Starts the replacement of the tools. `onCall` is called for each call that the user would notice.
 */
export async function startDesktop(
  onCall: (call: DesktopCall) => void = () => {},
): Promise<Desktop> {
  const calls: DesktopCall[] = [];
  const choices = new Map<string, readonly string[]>();
  const failures = new Map<string, string>();
  const take = (operation: DesktopCall['operation'], { body }: StandInRequest): StandInResponse => {
    const call = { operation, values: Array.isArray(body.values) ? body.values.map(String) : [] };
    // The user does not notice these.
    if (!operation.endsWith('-tool')) {
      calls.push(call);
      onCall(call);
    }
    const failure = failures.get(operation);
    if (failure !== undefined) return { status: 500, body: failure };
    // The app's second value is the separator that it expects between two paths.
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
