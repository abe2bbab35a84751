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

/** Creates a folder with these files, and deletes it after the test. The keys are relative paths. */
export function folderWith(t: TestContext, files: Readonly<Record<string, string>> = {}): string {
  // On macOS, the path of the temporary folder contains a link.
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

/**
 * Runs the function while these files cannot be read. Root can read any file, so root's rights are
 * dropped meanwhile.
 */
export async function withUnreadableFiles<Result>(
  folder: string,
  paths: readonly string[],
  run: () => Promise<Result>,
): Promise<Result> {
  for (const path of paths) chmodSync(join(folder, path), 0);
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) chmodSync(folder, 0o777);
  if (isRoot) process.seteuid?.(65_534);
  try {
    return await run();
  } finally {
    if (isRoot) process.seteuid?.(0);
    for (const path of paths) chmodSync(join(folder, path), 0o700);
  }
}
