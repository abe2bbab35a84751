import { existsSync, readFileSync, watch } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import type { Language } from '../common/language.ts';
import { isOneOf, isRecord } from '../common/records.ts';

const PATCH = 'cordis.patch.yml';
const SETTINGS = 'settings.yaml';
/** Debounce for file changes, because a file may be incomplete while it is being written. */
const DEBOUNCE_MS = 100;

const THEMES = ['light', 'dark', 'system'] as const;
export type ThemePreference = (typeof THEMES)[number];

export function resolveHarnessLocale(preference: unknown): Language {
  return preference === 'en' ? 'en' : 'zh';
}

export function resolveHarnessThemePreference(preference: unknown): ThemePreference {
  return isOneOf(THEMES, preference) ? preference : 'system';
}

/**
 * Returns the preference of one plugin of the harness. The first file that configures the plugin
 * decides, even if it does not contain the preference.
 */
export function readHarnessPreference(ravkHome: string, entry: string, profile = 'web'): unknown {
  const profilePatch = join(ravkHome, 'profiles', profile, PATCH);
  const config =
    configInPatch(join(ravkHome, PATCH), entry) ??
    configInPatch(profilePatch, entry) ??
    configInSettings(join(ravkHome, SETTINGS), entry) ??
    // An import leaves this file behind. It is outdated once the profile has a patch of its own.
    (existsSync(profilePatch)
      ? undefined
      : configInSettings(join(ravkHome, 'settings.yaml.imported'), entry));
  return config?.preference;
}

/**
 * Calls the listener when a preference may have changed. Returns a function that stops watching.
 */
export function watchHarnessPreferences(
  ravkHome: string,
  onChange: () => void,
  profile = 'web',
): () => void {
  let timer: NodeJS.Timeout | undefined;
  const onFileEvent = (_event: string, name: string | null) => {
    if (name !== PATCH && name !== SETTINGS) return;
    clearTimeout(timer);
    timer = setTimeout(onChange, DEBOUNCE_MS).unref();
  };
  const watchers = [ravkHome, join(ravkHome, 'profiles', profile)].flatMap((folder) => {
    try {
      return [watch(folder, { persistent: false }, onFileEvent)];
    } catch {
      // The folder does not exist, or the system's limit for watched folders is reached.
      return [];
    }
  });
  // The folder was deleted.
  for (const watcher of watchers) watcher.on('error', () => watcher.close());
  return () => {
    clearTimeout(timer);
    for (const watcher of watchers) watcher.close();
  };
}

type Config = Readonly<Record<string, unknown>>;

/**
 * Returns the configuration in the last row for the plugin. Rows that insert a plugin do not
 * configure it.
 */
function configInPatch(path: string, entry: string): Config | undefined {
  const rows = readYaml(path);
  if (!Array.isArray(rows)) return undefined;
  const row: unknown = rows.findLast(
    (row) => isRecord(row) && row.id === entry && !('insert' in row) && isRecord(row.config),
  );
  return isRecord(row) && isRecord(row.config) ? row.config : undefined;
}

function configInSettings(path: string, entry: string): Config | undefined {
  const settings = readYaml(path);
  const config = isRecord(settings) ? settings[entry] : undefined;
  return isRecord(config) ? config : undefined;
}

/** Returns undefined if the file is missing or incomplete. */
function readYaml(path: string): unknown {
  try {
    // With the default level, the parser prints a warning for each of the harness's own tags.
    return parse(readFileSync(path, 'utf8'), { logLevel: 'error' });
  } catch {
    return undefined;
  }
}
