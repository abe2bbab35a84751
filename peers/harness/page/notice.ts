import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { setLiteralText, setTranslatedText } from './texts.ts';

/** One line above a list, for what becomes of it. */
export function createNotice() {
  const notice = createElement('p', { className: 'notice', role: 'status', hidden: true });

  function tell(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  /** Answers nothing for what the app refuses, and says so. */
  async function run<Answer>(act: Promise<Answer>): Promise<Answer | undefined> {
    tell();
    try {
      return await act;
    } catch (error) {
      setLiteralText(notice, error instanceof Error ? error.message : String(error));
      notice.hidden = false;
      return undefined;
    }
  }
  return { notice, tell, run };
}
