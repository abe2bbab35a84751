import { mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeJsonAtomic } from './atomic-files.ts';
import { errorCode } from './errors.ts';
import { parseJson } from './records.ts';

/** A small JSON file. Every read goes to the disk, and every change replaces the whole file. */
export interface StateFile<Content> {
  readonly path: string;
  /** Returns `empty` if the file is missing, and undefined if it is unreadable or damaged. */
  read(): Content | undefined;
  /**
   * Writes the content that `update` returns, unless it is undefined. Keeps a damaged file under
   * another name. Throws for an unreadable file, because its other content would be lost.
   */
  change(update: (content: Content) => Content | undefined): void;
}

export interface StateFileOptions<Content> {
  readonly path: string;
  readonly empty: Content;
  readonly parse: (value: unknown) => Content | undefined;
  /** Converts the content to JSON data. If it returns undefined, the file is deleted. */
  readonly format: (content: Content) => unknown;
}

export function createStateFile<Content>(options: StateFileOptions<Content>): StateFile<Content> {
  const { path, empty, parse, format } = options;

  /** Returns undefined for a damaged file, and throws if the file cannot be read. */
  function load(): Content | undefined {
    try {
      const json = parseJson(readFileSync(path, 'utf8'));
      return json && parse(json.value);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return empty;
      throw error;
    }
  }

  return Object.freeze<StateFile<Content>>({
    path,
    read() {
      try {
        return load();
      } catch {
        return undefined;
      }
    },
    change(update) {
      const before = load();
      const after = update(before ?? empty);
      if (after === undefined) return;
      if (before === undefined) renameSync(path, `${path}.damaged-${Date.now()}`);
      const value = format(after);
      if (value === undefined) return rmSync(path, { force: true });
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      writeJsonAtomic(path, value);
    },
  });
}
