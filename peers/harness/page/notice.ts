import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { setLiteralText, setTranslatedText } from './texts.ts';

/** A line that tells the user what became of their last action. */
export function createNotice() {
  const notice = createElement('p', { className: 'notice', role: 'status', hidden: true });

  /** Without a text, hides the line. */
  function showNotice(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  /** Shows why the app has refused the request, and then returns undefined. */
  async function run<Result>(request: Promise<Result>): Promise<Result | undefined> {
    showNotice();
    try {
      return await request;
    } catch (error) {
      setLiteralText(notice, error instanceof Error ? error.message : String(error));
      notice.hidden = false;
      return undefined;
    }
  }
  return { notice, showNotice, run };
}
