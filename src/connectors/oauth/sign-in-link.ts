import { describeError } from '../../common/errors.ts';
import { type Language, textsIn } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { MessageOptions } from '../../platform/index.ts';
import { signInLinkTexts } from './texts.ts';

const COPY = 1;

/** Shows a message with a button that copies the link of a sign-in page which did not open. */
export async function offerSignInLink(
  url: string,
  options: {
    readonly showMessage: (message: MessageOptions) => Promise<number>;
    readonly copyText: (text: string) => Promise<void>;
    readonly locale: () => Language;
    readonly log: Log;
  },
): Promise<void> {
  const { title, message, detail, close, copy } = textsIn(signInLinkTexts, options.locale());
  const buttons = [close, copy];
  try {
    const box = { title, message, detail, buttons, defaultIndex: COPY, cancelIndex: 0 };
    if ((await options.showMessage(box)) === COPY) await options.copyText(url);
  } catch (error) {
    options.log(`connect: the sign-in link could not be offered (${describeError(error)})`);
  }
}
