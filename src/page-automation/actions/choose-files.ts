import { realpath } from 'node:fs/promises';
import type { FileDialog } from '../file-and-print-dialogs.ts';
import { functionCall, nodeCommand, objectIdOf, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';

const FIND_FILE_INPUT = pageFunction(new URL('page/find-file-input.ts', import.meta.url));
const FILE_INPUT_STATE = pageFunction(new URL('page/file-input-state.ts', import.meta.url));

/**
 * Returns the object ID of the file field that the element is, names or contains, if there is one.
 */
export async function findFileField(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
): Promise<string | undefined> {
  const find = { objectId, functionDeclaration: FIND_FILE_INPUT };
  const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', find);
  return result.objectId;
}

/**
 * Puts files, given by their real paths, into the file field of an element. If it has none,
 * `openDialog` must click the element: many pages keep the field elsewhere, or create it on the
 * click.
 */
export async function chooseFiles(
  context: ActionContext,
  element: ResolvedElement,
  files: readonly string[],
  openDialog: () => Promise<FileDialog | undefined> = async () => undefined,
): Promise<void> {
  const { ref } = element;
  const field = await findFileField(context, element);
  const input = field ?? (await fieldOfDialog(context, ref, openDialog));
  const ask = { objectId: input, ...functionCall(FILE_INPUT_STATE, []) };
  const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', ask);
  const state = Object(result.value);
  if (state.disabled === true) throw notInteractable(`the file field of ${ref} is disabled.`);
  if (state.takesFolder === true) {
    throw notInteractable(
      `the file field of ${ref} accepts only folders, which you cannot upload. Nothing was uploaded. Ask the user to upload the folder.`,
    );
  }
  if (files.length > 1 && state.multiple !== true) {
    throw badRequest(
      `the file field of ${ref} takes one file; upload them one at a time if the page offers more fields.`,
    );
  }
  const set = { files: [...files], objectId: input };
  await nodeCommand(context, ref, 'DOM.setFileInputFiles', set);
}

async function fieldOfDialog(
  context: ActionContext,
  ref: string,
  openDialog: () => Promise<FileDialog | undefined>,
): Promise<string> {
  const dialog = await openDialog();
  if (!dialog) {
    throw notInteractable(
      `element ${ref} has no file field, and a click on it opened no file dialog, so nothing was uploaded. Call browser_snapshot and pick the upload button or file field.`,
    );
  }
  if (dialog.field === undefined) {
    throw notInteractable(
      `the page asks for files in a way that only the user can answer, so nothing was uploaded. Call browser_request_handoff with reason "decision" and ask them to choose the files.`,
    );
  }
  return objectIdOf(context, { ref, node: dialog.field });
}

/** Returns the path with all links resolved, or undefined if it does not exist. */
export function realPathOf(path: string): Promise<string | undefined> {
  return realpath(path).catch(() => undefined);
}
