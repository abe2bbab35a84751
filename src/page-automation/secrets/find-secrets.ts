import { isText, parseSome } from '../../common/records.ts';
import { functionCall, isNodeGone } from '../actions/elements.ts';
import { isolatedWorld } from '../actions/isolated-world.ts';
import { pageFunction } from '../actions/page-function.ts';
import { type ActionContext, sendCommand } from '../actions/page-host.ts';
import { SECRET_FIELDS } from './secret-fields.ts';

/** What the agent must not read on a page. */
export interface PageSecrets {
  /** Node IDs of the fields for passwords and verification codes. */
  readonly fields: ReadonlySet<number>;
  /** Secrets that the page shows. The names of other elements can contain them, too. */
  readonly texts: readonly string[];
}

const FIND_SECRETS = pageFunction(new URL('page/find-secrets.ts', import.meta.url), SECRET_FIELDS);
const OBJECT_GROUP = 'agent-text-fields';

/**
 * Finds out which of these text fields are secret, also those that have left the page. Their node
 * IDs come from the accessibility tree, which includes the fields in closed components.
 */
export async function findSecrets(
  context: ActionContext,
  textFields: readonly number[],
): Promise<PageSecrets> {
  const executionContextId = await isolatedWorld(context);
  const resolve = async (backendNodeId: number) => {
    const node = { backendNodeId, executionContextId, objectGroup: OBJECT_GROUP };
    const { object } = await sendCommand(context, 'DOM.resolveNode', node);
    return { backendNodeId, objectId: object.objectId ?? '' };
  };
  const ignoreGone = (error: unknown) => {
    if (!isNodeGone(error)) throw error;
  };
  const resolved = await Promise.all(textFields.map((node) => resolve(node).catch(ignoreGone)));
  const present = resolved.filter((field) => field !== undefined);
  const { result } = await sendCommand(context, 'Runtime.callFunctionOn', {
    ...functionCall(FIND_SECRETS, []),
    arguments: present.map(({ objectId }) => ({ objectId })),
    executionContextId,
  });
  sendCommand(context, 'Runtime.releaseObjectGroup', { objectGroup: OBJECT_GROUP }).catch(() => {});
  const { ordinary, texts } = Object(result.value);
  const readable = new Set(parseSome(ordinary, (index) => present[Number(index)]?.backendNodeId));
  return {
    fields: new Set(textFields.filter((node) => !readable.has(node))),
    texts: parseSome(texts, (text) => (isText(text) ? text : undefined)),
  };
}
