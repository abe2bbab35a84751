import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';

/** A folder for one test, with these files by their paths in it. */
export function folderWith(t: TestContext, files: Readonly<Record<string, string>> = {}): string {
  // A link leads to the temporary folder of macOS.
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'orvane-test-'));
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  writeFiles(folder, files);
  return folder;
}

export function writeFiles(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}

export function readText(folder: string, path: string): string {
  return readFileSync(join(folder, path), 'utf8');
}

/** Somebody who has a folder, but may not read these files in it. Root would read them all the same. */
export async function withUnreadableFiles<Result>(
  folder: string,
  paths: readonly string[],
  act: () => Promise<Result>,
): Promise<Result> {
  for (const path of paths) chmodSync(join(folder, path), 0);
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) chmodSync(folder, 0o777);
  if (isRoot) process.seteuid?.(65_534);
  try {
    return await act();
  } finally {
    if (isRoot) process.seteuid?.(0);
    for (const path of paths) chmodSync(join(folder, path), 0o700);
  }
}
