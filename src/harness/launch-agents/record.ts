import { isAbsolute, join } from 'node:path';
import { isWithin } from '../../common/files.ts';
import { isRecord, isText } from '../../common/records.ts';
import { RUN_AS_SCRIPT_SWITCH } from '../spawn-options.ts';

/** The property list of a launch agent, which tells macOS what to start in the background. */
export type LaunchAgentRecord = Readonly<Record<string, unknown>>;

const LAUNCH_AGENT_LABEL_PATTERN = /^[\w.-]+$/;

/** Returns the agent's label. Returns undefined if it could have a special meaning in a command. */
export function safeLabelOf({ Label }: LaunchAgentRecord): string | undefined {
  return isText(Label) && LAUNCH_AGENT_LABEL_PATTERN.test(Label) ? Label : undefined;
}

/** Returns whether the agent starts a program that ships with the app. */
export function referencesAppBundleExecutable(
  record: LaunchAgentRecord,
  appBundlePath: string,
): boolean {
  const executable = executableOf(record);
  return executable !== undefined && isWithin(appBundlePath, executable);
}

/**
 * Returns whether the agent starts the whole app instead of a script. The app's own executable does
 * so if `RUN_AS_SCRIPT_SWITCH` is not set. The Node.js runtime that ships with the app does not
 * need that variable.
 */
export function startsTheApp(record: LaunchAgentRecord, appBundlePath: string): boolean {
  const executable = executableOf(record);
  const { EnvironmentVariables: variables } = record;
  return (
    executable !== undefined &&
    isWithin(join(appBundlePath, 'Contents', 'MacOS'), executable) &&
    !(isRecord(variables) && ['1', 1, true].some((on) => variables[RUN_AS_SCRIPT_SWITCH] === on))
  );
}

export function repairedLaunchAgent(record: LaunchAgentRecord): LaunchAgentRecord {
  const { EnvironmentVariables: variables } = record;
  return {
    ...record,
    EnvironmentVariables: { ...(isRecord(variables) && variables), [RUN_AS_SCRIPT_SWITCH]: '1' },
  };
}

/** Returns the package that installed the agent, according to the paths in its property list. */
export function pluginOwnerOf(record: LaunchAgentRecord): string | undefined {
  return [record.Program, ...argumentsOf(record)]
    .filter(isText)
    .map(packageIn)
    .find((name) => name !== undefined);
}

function packageIn(path: string): string | undefined {
  const segments = path.split('/');
  const packages = segments.lastIndexOf('node_modules');
  if (packages < 0) return undefined;
  const [first = '', second = ''] = segments.slice(packages + 1);
  if (!first.startsWith('@')) return first || undefined;
  return (second && `${first}/${second}`) || undefined;
}

/** Returns the app bundle that contains the executable, or undefined if there is none. */
export function appBundlePathFromExecutable(executable: string): string | undefined {
  const segments = executable.split('/');
  const bundle = segments.findIndex((segment) => segment.endsWith('.app'));
  return bundle < 0 ? undefined : segments.slice(0, bundle + 1).join('/');
}

function executableOf(record: LaunchAgentRecord): string | undefined {
  return [record.Program, argumentsOf(record)[0]].filter(isText).find((path) => isAbsolute(path));
}

function argumentsOf({ ProgramArguments: values }: LaunchAgentRecord): readonly unknown[] {
  return Array.isArray(values) ? values : [];
}
