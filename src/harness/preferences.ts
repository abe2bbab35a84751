import { existsSync, readFileSync, watch } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import type { Language } from '../common/language.ts';
import { isOneOf, isRecord } from '../common/records.ts';

const PATCH = 'cordis.patch.yml';
const SETTINGS = 'settings.yaml';
/** A file that is being written says nothing yet. */
const WRITING_PAUSE = 100;

const THEMES = ['light', 'dark', 'system'] as const;
export type ThemePreference = (typeof THEMES)[number];

export function resolveHarnessLocale(preference: unknown): Language {
  return preference === 'en' ? 'en' : 'zh';
}

export function resolveHarnessThemePreference(preference: unknown): ThemePreference {
  return isOneOf(THEMES, preference) ? preference : 'system';
}

/**
 * The preference of one plugin of the harness. The first file that says anything about the plugin
 * decides, even when it says nothing of the preference.
 */
export function readHarnessPreference(ravkHome: string, entry: string, profile = 'web'): unknown {
  const profilePatch = join(ravkHome, 'profiles', profile, PATCH);
  const config =
    configInPatch(join(ravkHome, PATCH), entry) ??
    configInPatch(profilePatch, entry) ??
    configInSettings(join(ravkHome, SETTINGS), entry) ??
    // Left behind by an import, and out of date as soon as the profile has a patch of its own.
    (existsSync(profilePatch)
      ? undefined
      : configInSettings(join(ravkHome, 'settings.yaml.imported'), entry));
  return config?.preference;
}

/** Calls back whenever a preference may have changed, until the answer is called. */
export function watchHarnessPreferences(
  ravkHome: string,
  changed: () => void,
  profile = 'web',
): () => void {
  let timer: NodeJS.Timeout | undefined;
  const hear = (_event: string, name: string | null) => {
    if (name !== PATCH && name !== SETTINGS) return;
    clearTimeout(timer);
    timer = setTimeout(changed, WRITING_PAUSE).unref();
  };
  const watchers = [ravkHome, join(ravkHome, 'profiles', profile)].flatMap((folder) => {
    try {
      return [watch(folder, { persistent: false }, hear)];
    } catch {
      // There is no such folder, or the system watches no more of them. The next start looks again.
      return [];
    }
  });
  // The folder has gone; who makes a new one starts the harness again, too.
  for (const watcher of watchers) watcher.on('error', () => watcher.close());
  return () => {
    clearTimeout(timer);
    for (const watcher of watchers) watcher.close();
  };
}

type Config = Readonly<Record<string, unknown>>;

/** The last row wins. A row that inserts a plugin does not configure it. */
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

/** A file that is missing or half written says nothing. */
function readYaml(path: string): unknown {
  try {
    // The harness's own tags stay plain text, without a warning for each.
    return parse(readFileSync(path, 'utf8'), { logLevel: 'error' });
  } catch {
    return undefined;
  }
}
