import { join } from 'node:path';
import { isMap, type YAMLMap } from 'yaml';
import { writeFileDurably } from '../../../common/atomic-files.ts';
import { readForChange, readIfPresent } from '../../../common/files.ts';
import { withFileLock } from '../../writer-locks.ts';
import { parseYamlText, type YamlText } from './yaml-text.ts';

export const BROKER_TOKEN_REF = 'RAVK_GATEWAY_BROKER_TOKEN';
export const CREDENTIALS_FILENAME = '.credentials.yaml';

/**
 * Deletes a stored copy of the gateway broker's token. The harness would prefer it to the new token
 * of each launch.
 */
export async function removeStoredBrokerToken(
  ravkHome: string,
): Promise<'absent' | 'unparseable' | 'removed'> {
  const path = join(ravkHome, CREDENTIALS_FILENAME);
  const mentioned = (await readIfPresent(path))?.includes(BROKER_TOKEN_REF);
  if (!mentioned) return 'absent';
  return withFileLock(path, async () => {
    const text = await readForChange(path);
    if (text === undefined) return 'absent';
    const yaml = parseYamlText(text);
    if (!yaml) return 'unparseable';
    const maps = mapsWithToken(yaml);
    if (maps.length === 0) return 'absent';
    for (const map of maps) yaml.removeKey(map, BROKER_TOKEN_REF);
    await writeFileDurably(path, yaml.toString());
    return 'removed';
  });
}

/** Returns the maps that contain the token: the top level, the one under "refs", or both. */
function mapsWithToken({ contents }: YamlText): readonly YAMLMap[] {
  if (!isMap(contents)) return [];
  return [contents.get('refs', true), contents]
    .filter((map) => isMap(map))
    .filter((map) => map.has(BROKER_TOKEN_REF));
}
