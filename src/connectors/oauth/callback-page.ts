import { fillIn, type Language } from '../../common/language.ts';
import { type CallbackPageOutcome, callbackTexts } from './texts.ts';

const ICONS: Readonly<Record<CallbackPageOutcome, string>> = {
  success: '✓',
  cancelled: '–',
  'not-granted': '!',
  failure: '!',
};

/** Returns the HTML of the last page in the browser. It contains no data from the request. */
export function renderCallbackPage(
  locale: Language,
  outcome: CallbackPageOutcome,
  productName: string,
): string {
  const { title, hint } = callbackTexts[outcome];
  return `<!doctype html>
<html lang="${locale === 'zh' ? 'zh-CN' : 'en'}">
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width">
  <title>${title[locale]}</title>
  <style>${STYLE}</style>
  <main data-outcome="${outcome}">
    <div aria-hidden="true">${ICONS[outcome]}</div>
    <h1>${title[locale]}</h1>
    <p>${fillIn(hint[locale], { product: productName })}</p>
  </main>
  <small>${productName}</small>
</html>
`;
}

const STYLE = `
  :root { color-scheme: light dark; --tint: light-dark(#a3362b, #f0a097); }
  [data-outcome=success] { --tint: light-dark(#1f5c4e, #9bd6c5); }
  [data-outcome=cancelled] { --tint: light-dark(#5d615c, #a8a9a4); }
  * { box-sizing: border-box; margin: 0; }
  body {
    min-height: 100vh; padding: 24px;
    display: grid; grid-template-columns: minmax(0, 400px); place-content: center; gap: 18px;
    text-align: center; text-wrap: balance;
    font: 15px/1.6 -apple-system, "Segoe UI", "Noto Sans", "Liberation Sans", "PingFang SC",
      "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
    color: light-dark(#1b1d1b, #f1f0ec); background: light-dark(#f8f8f6, #141416);
  }
  main {
    padding: 36px 32px; border: 1px solid light-dark(#d8d8d1, #3a3a3f); border-radius: 18px;
    background: light-dark(#ffffff, #202023);
  }
  div {
    width: 52px; height: 52px; margin: 0 auto 18px; display: grid; place-items: center;
    font-size: 24px; font-weight: 600; line-height: 1; border-radius: 50%;
    color: var(--tint); background: color-mix(in srgb, var(--tint) 14%, transparent);
  }
  h1 { margin-bottom: 6px; font-size: 22px; font-weight: 600; line-height: 1.3; }
  p, small { color: light-dark(#5d615c, #a8a9a4); }
  small { font-size: 13px; }
`;
