import { isAbsolute, join } from 'node:path';
import { isWithin } from '../../common/files.ts';
import { isRecord, isText } from '../../common/records.ts';
import { RUN_AS_SCRIPT_SWITCH } from '../spawn-options.ts';

/** A launch agent's property list: what macOS starts in the background, and how. */
export type LaunchAgentRecord = Readonly<Record<string, unknown>>;

const LAUNCH_AGENT_LABEL_PATTERN = /^[\w.-]+$/;

/** The name under which macOS knows the agent, unless it could mean something else in a command. */
export function safeLabelOf({ Label }: LaunchAgentRecord): string | undefined {
  return isText(Label) && LAUNCH_AGENT_LABEL_PATTERN.test(Label) ? Label : undefined;
}

/** Whether the agent starts a program that ships in the app. */
export function referencesAppBundleExecutable(
  record: LaunchAgentRecord,
  appBundlePath: string,
): boolean {
  const executable = executableOf(record);
  return executable !== undefined && isWithin(appBundlePath, executable);
}

/**
 * Whether the agent starts the whole app where a script is meant: the app's own executable does, without
 * the switch. The script runtime that ships with it needs none.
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

/** The package that installed the agent, by the paths that the agent names. */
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

/** The bundle that holds a program; nothing for one that lies elsewhere. */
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
