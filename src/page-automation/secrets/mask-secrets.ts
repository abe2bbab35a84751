import { evaluate } from '../actions/evaluate.ts';
import { pageFunction } from '../actions/page-function.ts';
import type { ActionContext } from '../actions/page-host.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { captureDom } from '../capture-dom.ts';
import { callWithClosedTrees } from './closed-trees.ts';
import { READABLE_DOCUMENT } from './readable-document.ts';
import { SECRET_FIELDS } from './secret-fields.ts';

const MASK_SECRETS = pageFunction(
  new URL('page/mask-secrets.ts', import.meta.url),
  READABLE_DOCUMENT,
  SECRET_FIELDS,
  new URL('page/find-secrets.ts', import.meta.url),
);

/** Takes a picture in which the passwords of the page are masked. */
export async function withMaskedSecrets<Picture>(
  context: ActionContext,
  take: () => Promise<Picture>,
): Promise<Picture> {
  const masked = await callWithClosedTrees(context, await captureDom(context), {
    functionDeclaration: MASK_SECRETS,
  });
  if (masked.exceptionDetails) {
    throw new AgentBrowserError(
      'unavailable',
      'the page cannot be captured without its passwords. Use browser_snapshot to read it.',
    );
  }
  try {
    return await take();
  } finally {
    // The user must see the page as before, even if the request was cancelled.
    const always = { ...context, signal: new AbortController().signal };
    await evaluate(always, '() => globalThis.unmaskSecrets?.()', []).catch(() => {});
  }
}
