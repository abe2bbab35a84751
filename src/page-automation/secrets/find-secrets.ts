import type { Protocol } from 'devtools-protocol';
import { pageFunction } from '../actions/page-function.ts';
import type { ActionContext } from '../actions/page-host.ts';
import type { CapturedDom } from '../capture-dom.ts';
import { callWithClosedTrees } from './closed-trees.ts';
import { READABLE_DOCUMENT } from './readable-document.ts';
import { SECRET_FIELDS } from './secret-fields.ts';

/** What the agent must not read on a page. */
export interface PageSecrets {
  /** Node IDs of the fields for passwords and verification codes. */
  readonly fields: ReadonlySet<number>;
  /** Secrets that the page shows. The names of other elements can contain them, too. */
  readonly texts: readonly string[];
  /**
   * Maps the node IDs of the visible frames that were searched to those of their documents. The agent
   * must not read any other frame or document.
   */
  readonly frames: ReadonlyMap<number, number>;
}

const FIND_SECRETS = pageFunction(
  new URL('page/find-secrets.ts', import.meta.url),
  READABLE_DOCUMENT,
  SECRET_FIELDS,
);

/**
 * Finds the secrets of a page. Returns undefined if the page does not answer as expected. One
 * command for each field would take seconds on a page with thousands of them.
 */
export async function findSecrets(
  context: ActionContext,
  dom: CapturedDom,
): Promise<PageSecrets | undefined> {
  const { result } = await callWithClosedTrees(context, dom, {
    functionDeclaration: FIND_SECRETS,
    // Unlike plain data, this includes the node IDs of elements.
    serializationOptions: {
      serialization: 'deep',
      additionalParameters: { maxNodeDepth: 0, includeShadowTree: 'none' },
    },
  });
  const [fields, texts, , frames] = valuesIn(result.deepSerializedValue);
  if (!fields || !texts) return undefined;
  return {
    fields: new Set(nodesIn(fields)),
    texts: valuesIn(texts).map(({ value }) => String(value)),
    frames: new Map(valuesIn(frames).map((pair) => nodesIn(pair) as [number, number])),
  };
}

/** Returns the node IDs of the elements in a list. */
function nodesIn(list: Protocol.Runtime.DeepSerializedValue): readonly number[] {
  return valuesIn(list).map(({ value }) => Number(Object(value).backendNodeId));
}

/** Returns the entries of a list in the browser's "deep" serialization. */
function valuesIn(
  list: Protocol.Runtime.DeepSerializedValue | undefined,
): readonly Protocol.Runtime.DeepSerializedValue[] {
  return Array.isArray(list?.value) ? list.value : [];
}
