import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOrMessageOf } from '../../common/errors.ts';
import { unlessMissing } from '../../common/files.ts';
import { readTextExcerpt, type TextExcerpt } from './text-excerpt.ts';

/** Contains "workspace.md" and a folder "customers" with a note for each customer. */
export const WORKSPACE_PROMPT_DIRECTORY = '.agents/prompts';
const NOTE_EXTENSION = '.md';
const MAX_CUSTOMERS = 200;

export interface PromptFile extends TextExcerpt {
  readonly file: string;
}

export interface WorkspacePrompts {
  readonly prompt: PromptFile | null;
  /** Sorted by name. */
  readonly customers: readonly (PromptFile & { readonly customer: string })[];
}

export interface WorkspacePromptOptions {
  /** Limit for the text of each file. */
  readonly textBytes: number;
  readonly warn: (message: string) => void;
}

/** Reads the user's instructions about the workspace and its customers. */
export async function readWorkspacePrompts(
  workspace: string,
  { textBytes, warn }: WorkspacePromptOptions,
): Promise<WorkspacePrompts> {
  const directory = join(workspace, WORKSPACE_PROMPT_DIRECTORY);
  const customersDirectory = join(directory, 'customers');

  async function read(file: string): Promise<PromptFile | undefined> {
    const content = await readTextExcerpt(file, textBytes);
    if (content.kind === 'failed') warn(`prompt skipped: error=${codeOrMessageOf(content.error)}`);
    if (content.kind !== 'read') return undefined;
    return { file, text: content.text, truncated: content.truncated };
  }

  const names = await unlessMissing(readdir(customersDirectory)).catch((error: unknown) => {
    warn(`customers skipped: error=${codeOrMessageOf(error)}`);
    return undefined;
  });
  const notes = (names ?? [])
    .filter((name) => name.endsWith(NOTE_EXTENSION))
    .toSorted((left, right) => left.localeCompare(right));
  if (notes.length > MAX_CUSTOMERS) warn(`customers skipped: after=${MAX_CUSTOMERS}`);
  const customers = [];
  for (const name of notes.slice(0, MAX_CUSTOMERS)) {
    const note = await read(join(customersDirectory, name));
    if (note) customers.push({ customer: name.slice(0, -NOTE_EXTENSION.length), ...note });
  }
  return { prompt: (await read(join(directory, 'workspace.md'))) ?? null, customers };
}
