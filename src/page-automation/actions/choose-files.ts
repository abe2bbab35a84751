import { realpath } from 'node:fs/promises';
import { isCount, isText } from '../../common/records.ts';
import type { FileDialog } from '../file-and-print-dialogs.ts';
import { clip } from './clip.ts';
import { functionCall, nodeCommand, objectIdOf, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';
import { withReservedInput } from './reserved-input.ts';

const FIND_FILE_INPUT = pageFunction(new URL('page/find-file-input.ts', import.meta.url));
const FIND_FILE_INPUT_BESIDE = pageFunction(
  new URL('page/find-file-input-beside.ts', import.meta.url),
);
const FILE_INPUT_STATE = pageFunction(new URL('page/file-input-state.ts', import.meta.url));
const PREVENT_SUBMISSION = pageFunction(new URL('page/prevent-submission.ts', import.meta.url));

/**
 * Clicks an element that should open a file dialog. Must run the click through `withoutSubmitting`:
 * if the button submits its form instead, the form is not sent, because it would lack the file.
 */
export type OpenFileDialog = (
  withoutSubmitting: (click: () => Promise<void>) => Promise<void>,
) => Promise<FileDialog | undefined>;

interface FileField {
  readonly objectId: string;
  /** True if the field is only near the element, so the agent may have meant another one. */
  readonly isBeside: boolean;
}

/**
 * Returns the file field of an element, or beside a button that submits its form. Returns undefined
 * if only a click can show which field belongs to the element.
 */
export async function findFileField(
  context: ActionContext,
  element: ResolvedElement,
): Promise<FileField | undefined> {
  const { ref, objectId } = element;
  const find = { objectId, functionDeclaration: FIND_FILE_INPUT };
  const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', find);
  if (result.objectId !== undefined) return { objectId: result.objectId, isBeside: false };
  if (isCount(result.value)) {
    throw notInteractable(
      `element ${ref} contains ${result.value} file fields, so nothing was uploaded. Call browser_snapshot and pick the one for this file, or its upload button.`,
    );
  }
  return findFieldBeside(context, element, false);
}

async function findFieldBeside(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  hasSubmitted: boolean,
): Promise<FileField | undefined> {
  const functionDeclaration = FIND_FILE_INPUT_BESIDE;
  const find = { objectId, functionDeclaration, arguments: [{ value: hasSubmitted }] };
  const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', find);
  return result.objectId === undefined ? undefined : { objectId: result.objectId, isBeside: true };
}

/**
 * Puts files, given by their real paths, into the file field of an element. If it has none,
 * `openDialog` must click the element, and the file dialog names the field: many pages keep it
 * elsewhere, or create it on the click. Returns a note for the agent if it may have meant another
 * field.
 */
export async function chooseFiles(
  context: ActionContext,
  element: ResolvedElement,
  files: readonly string[],
  openDialog?: OpenFileDialog,
): Promise<string | undefined> {
  const { ref } = element;
  const { objectId, isBeside } =
    (await findFileField(context, element)) ?? (await fieldOfDialog(context, element, openDialog));
  const ask = { objectId, ...functionCall(FILE_INPUT_STATE, []) };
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
  await nodeCommand(context, ref, 'DOM.setFileInputFiles', { files: [...files], objectId });
  const name = isText(state.name) && state.name ? ` ${JSON.stringify(clip(state.name))}` : '';
  return isBeside ? `The file is in the field${name} beside ${ref}.` : undefined;
}

async function fieldOfDialog(
  context: ActionContext,
  element: ResolvedElement,
  openDialog: OpenFileDialog | undefined,
): Promise<FileField> {
  const { ref } = element;
  let hasSubmitted = false;
  const dialog = await openDialog?.(async (click) => {
    hasSubmitted = await withReservedInput(context, element, PREVENT_SUBMISSION, undefined, click);
  });
  if (!dialog) {
    const beside = hasSubmitted && (await findFieldBeside(context, element, true));
    if (beside) return beside;
    throw notInteractable(
      `element ${ref} has no file field, and a click on it opened no file dialog, so nothing was uploaded. Call browser_snapshot and pick the upload button or file field.`,
    );
  }
  if (dialog.field === undefined) {
    throw notInteractable(
      `the page asks for files in a way that only the user can answer, so nothing was uploaded. Call browser_request_handoff with reason "decision" and ask them to choose the files.`,
    );
  }
  const objectId = await objectIdOf(context, { ref, node: dialog.field });
  return { objectId, isBeside: false };
}

/** Returns the path with all links resolved, or undefined if it does not exist. */
export function realPathOf(path: string): Promise<string | undefined> {
  return realpath(path).catch(() => undefined);
}
