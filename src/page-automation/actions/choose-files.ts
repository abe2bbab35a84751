import { realpath } from 'node:fs/promises';
import { callOn, nodeCommand, objectIdIn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';

const FIND_FILE_INPUT = pageFunction(new URL('page/find-file-input.ts', import.meta.url));
const FILE_INPUT_STATE = pageFunction(new URL('page/file-input-state.ts', import.meta.url));

/** Puts the files, given by their real paths, into the file field that the element is, names or holds. */
export async function chooseFiles(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  files: readonly string[],
): Promise<void> {
  const find = { objectId, functionDeclaration: FIND_FILE_INPUT };
  const found = await nodeCommand(context, ref, 'Runtime.callFunctionOn', find);
  const input = objectIdIn(found.result);
  if (input === undefined) {
    throw notInteractable(
      `element ${ref} is not a file upload field and contains none. Call browser_snapshot and pick the upload button or file input.`,
    );
  }
  const state = Object(await callOn(context, ref, input, FILE_INPUT_STATE, []));
  if (state.disabled === true) throw notInteractable(`the file field of ${ref} is disabled.`);
  if (state.takesFolder === true) {
    throw notInteractable(
      `the file field of ${ref} takes a folder, which cannot be uploaded; nothing was uploaded.`,
    );
  }
  if (files.length > 1 && state.multiple !== true) {
    throw badRequest(
      `the file field of ${ref} takes one file; upload them one at a time if the page offers more fields.`,
    );
  }
  const set = { files, objectId: input };
  await nodeCommand(context, ref, 'DOM.setFileInputFiles', set);
}

/** Without links on the way; nothing when it leads nowhere. */
export function realPathOf(path: string): Promise<string | undefined> {
  return realpath(path).catch(() => undefined);
}
