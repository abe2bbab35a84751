import { evaluate } from '../actions/evaluate.ts';
import { pageFunction } from '../actions/page-function.ts';
import type { ActionContext } from '../actions/page-host.ts';
import { SECRET_FIELDS } from './secret-fields.ts';

const MASK_SECRETS = pageFunction(new URL('page/mask-secrets.ts', import.meta.url), SECRET_FIELDS);

/** Takes a picture in which the passwords of the page are masked. */
export async function withMaskedSecrets<Picture>(
  context: ActionContext,
  take: () => Promise<Picture>,
): Promise<Picture> {
  await evaluate(context, MASK_SECRETS, [true]);
  try {
    return await take();
  } finally {
    // The user must see the page as before, even if the request was cancelled.
    const always = { ...context, signal: new AbortController().signal };
    await evaluate(always, MASK_SECRETS, [false]).catch(() => {});
  }
}
