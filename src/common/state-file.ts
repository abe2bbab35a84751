import { mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeJsonAtomic } from './atomic-files.ts';
import { errorCode } from './errors.ts';
import { parseJson } from './records.ts';

/** A small JSON file that is read afresh each time and written whole. */
export interface StateFile<Content> {
  readonly path: string;
  /** A missing file has the empty content; nothing for one that cannot be read now, or is damaged. */
  read(): Content | undefined;
  /**
   * Writes what the update answers, unless that is nothing. Throws for a file that is there and cannot
   * be read: it must not be replaced by the change alone. A damaged one is kept under another name.
   */
  change(update: (content: Content) => Content | undefined): void;
}

export interface StateFileOptions<Content> {
  readonly path: string;
  readonly empty: Content;
  readonly parse: (value: unknown) => Content | undefined;
  /** The content as JSON; nothing when there need be no file for it. */
  readonly format: (content: Content) => unknown;
}

export function createStateFile<Content>(options: StateFileOptions<Content>): StateFile<Content> {
  const { path, empty, parse, format } = options;

  /** Nothing for a damaged file; throws for one that cannot be read. */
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
