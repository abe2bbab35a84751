import type { SystemName } from '../platform.ts';

/** Settings for runs from the sources: in development, by `npm start` and in tests. */
export interface Settings {
  readonly browser: string | undefined;
  readonly browserArguments: readonly string[];
  readonly headless: boolean;
  readonly presentedSystem: SystemName | undefined;
  /** Replaces the user's application-data folder. Logs are stored in it, too. */
  readonly appData: string | undefined;
  readonly secretStore: 'system' | 'data-directory';
  /** Program that replaces the system's own tools. */
  readonly desktopTools: string | undefined;
  /** Resources folder of an installed build that this run imitates. */
  readonly installed: string | undefined;
  /** Factor for the delays between checks for updates. */
  readonly updatePace: number;
}

const SYSTEMS = ['darwin', 'win32', 'linux'] as const;

/**
 * Reads the settings from environment variables. An installed build passes an empty environment, so
 * that variables cannot change its behavior.
 */
export function parseSettings(environment: NodeJS.ProcessEnv): Settings {
  return {
    browser: environment.ORVANE_BROWSER || undefined,
    browserArguments: parseArguments(environment.ORVANE_BROWSER_ARGUMENTS || '[]'),
    headless: Boolean(environment.ORVANE_HEADLESS),
    presentedSystem: choice(environment, 'ORVANE_PRESENTED_SYSTEM', SYSTEMS),
    appData: environment.ORVANE_APP_DATA || undefined,
    secretStore: choice(environment, 'ORVANE_SECRET_STORE', ['data-directory']) ?? 'system',
    desktopTools: environment.ORVANE_DESKTOP_TOOLS || undefined,
    installed: environment.ORVANE_INSTALLED || undefined,
    updatePace: Number(environment.ORVANE_UPDATE_PACE || 1),
  };
}

function choice<Value extends string>(
  environment: NodeJS.ProcessEnv,
  name: string,
  values: readonly Value[],
): Value | undefined {
  const value = environment[name];
  if (!value) return undefined;
  const known = values.find((entry) => entry === value);
  if (!known) throw new Error(`${name} is "${value}". Use one of: ${values.join(', ')}.`);
  return known;
}

function parseArguments(text: string): readonly string[] {
  const list: unknown = JSON.parse(text);
  if (Array.isArray(list) && list.every((entry) => typeof entry === 'string')) return list;
  throw new Error('ORVANE_BROWSER_ARGUMENTS is not a JSON list of texts.');
}
