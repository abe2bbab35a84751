import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { setLiteralText, setTranslatedText } from './texts.ts';

/** Creates a line that tells the user the result of their last action. */
export function createNotice() {
  const notice = createElement('p', { className: 'notice', role: 'status', hidden: true });

  /** Shows the text, or hides the line if there is none. */
  function showNotice(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  /**
   * Returns the result of the request. If it fails, shows the given text or the error, and returns
   * undefined.
   */
  async function run<Result>(
    request: Promise<Result>,
    failure?: Bilingual,
  ): Promise<Result | undefined> {
    showNotice();
    try {
      return await request;
    } catch (error) {
      if (failure) showNotice(failure);
      else setLiteralText(notice, error instanceof Error ? error.message : String(error));
      notice.hidden = false;
      return undefined;
    }
  }
  return { notice, showNotice, run };
}
