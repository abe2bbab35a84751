import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { OwnerSettingsOptions, SettingsOwner } from './owner-document.ts';

export const ANN: SettingsOwner = { userId: 'ann', organizationId: 'o1' };

/** Creates a folder of settings for tests. Ann is signed in until the test changes that. */
export function createTestSettings(t: TestContext) {
  const directory = join(mkdtempSync(join(tmpdir(), 'orvane-settings-')), 'settings');
  t.after(() => rmSync(join(directory, '..'), { recursive: true }));
  const lines: string[] = [];
  let signedIn: SettingsOwner | undefined = ANN;
  const options: OwnerSettingsOptions = {
    directory,
    owner: () => signedIn,
    log: (...parts) => void lines.push(parts.join('; ')),
    now: () => 1000,
  };
  return {
    directory,
    options,
    lines,
    signIn: (owner: SettingsOwner | undefined) => {
      signedIn = owner;
    },
  };
}
