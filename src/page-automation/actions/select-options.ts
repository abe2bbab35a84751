import { isRecord, isText } from '../../common/records.ts';
import { clip } from './clip.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';

const SELECT_OPTIONS = pageFunction(new URL('page/select-matching-options.ts', import.meta.url));

/**
 * Selects only the options with these values or labels. Returns the labels of all selected options.
 */
export async function selectOptions(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  requested: readonly string[],
): Promise<readonly string[]> {
  const result = await callOn(context, ref, objectId, SELECT_OPTIONS, [requested]);
  const { problem, labels } = isRecord(result) ? result : { problem: 'no-result' };
  const selected = Array.isArray(labels) ? labels.filter(isText).map(clip) : [];
  switch (problem) {
    case undefined:
      return selected;
    case 'not-select':
      throw notInteractable(
        `element ${ref} is not a select (dropdown). For custom dropdowns, click to open them and click the option.`,
      );
    case 'disabled':
      throw notInteractable(`element ${ref} is disabled.`);
    case 'no-match':
      throw badRequest(`no option of ${ref} matches. Options: ${JSON.stringify(selected)}`);
    case 'single':
      throw badRequest(
        `${ref} allows one option, but several matched: ${JSON.stringify(selected)}`,
      );
    default:
      throw notInteractable(`element ${ref} did not accept the selection.`);
  }
}
