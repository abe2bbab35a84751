import { fillIn, type Language, textsIn } from '../../common/language.ts';
import type { MessageOptions } from '../../platform/index.ts';
import { confirmSignInTexts } from './texts.ts';

const CONTINUE = 1;

/**
 * Tells the user to check whose page opens for the sign-in, and returns false if they cancel. A
 * hostile connector can name or redirect to the page of an honest service, and would get the user's
 * access to it. The app cannot see where the browser ends up, but the user can.
 */
export async function confirmSignIn(
  connector: string,
  options: {
    readonly showMessage: (message: MessageOptions) => Promise<number>;
    readonly locale: () => Language;
  },
): Promise<boolean> {
  const texts = textsIn(confirmSignInTexts, options.locale());
  const answer = await options.showMessage({
    title: texts.title,
    message: texts.message,
    detail: fillIn(texts.detail, { connector }),
    buttons: [texts.cancel, texts.continue],
    defaultIndex: CONTINUE,
    cancelIndex: 0,
  });
  return answer === CONTINUE;
}
