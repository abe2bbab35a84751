import type { Language } from '../../src/common/language.ts';

/** Returns the language of an "accept-language" header. */
export function languageOf(accept = ''): Language {
  return accept.startsWith('zh') ? 'zh' : 'en';
}

/** Returns a page for the system browser. The content is HTML. */
export function htmlPage(language: Language, title: string, content: string): string {
  return `<!doctype html>
<html lang="${language === 'zh' ? 'zh-CN' : 'en'}">
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width">
  <title>${title}</title>
  <style>${STYLE}</style>
  <main>
    <h1>${title}</h1>
    ${content}
  </main>
</html>
`;
}

const STYLE = `
  :root {
    color-scheme: light dark;
    --ground: light-dark(#f8f8f6, #141416);
    --card: light-dark(#ffffff, #202023);
    --text: light-dark(#1b1d1b, #f1f0ec);
    --quiet: light-dark(#5d615c, #a8a9a4);
    --line: light-dark(#d8d8d1, #3a3a3f);
    --accent: light-dark(#1f5c4e, #9bd6c5);
    --on-accent: light-dark(#ffffff, #0b2620);
    --chosen: light-dark(#eef4f1, #26332f);
  }
  * { box-sizing: border-box; }
  body {
    min-height: 100vh; margin: 0; padding: 24px;
    display: grid; grid-template-columns: minmax(0, 460px); place-content: center;
    font: 15px/1.5 -apple-system, "Segoe UI", "Noto Sans", "Liberation Sans", "PingFang SC",
      "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
    color: var(--text); background: var(--ground);
  }
  main {
    padding: 28px 32px 22px;
    background: var(--card); border: 1px solid var(--line); border-radius: 18px;
  }
  h1 { margin: 0 0 6px; font-size: 23px; font-weight: 600; letter-spacing: -0.01em; }
  p { margin: 0; color: var(--quiet); text-wrap: pretty; }
  fieldset { min-width: 0; margin: 24px 0 20px; padding: 0; border: 0; }
  legend { padding: 0 0 8px; font-size: 13px; color: var(--quiet); }
  label {
    display: flex; flex-wrap: wrap; align-items: center; gap: 0 12px; padding: 9px 12px;
    border: 1px solid transparent; border-radius: 12px; cursor: pointer;
  }
  label:hover { background: color-mix(in srgb, var(--chosen) 50%, transparent); }
  label:has(:checked) { background: var(--chosen); border-color: var(--accent); }
  label:has(:focus-visible), button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  input { position: absolute; opacity: 0; }
  [type=text] {
    position: static; opacity: 1; width: 100%; margin: 20px 0 12px; padding: 10px 12px; font: inherit;
    color: inherit; background: var(--ground); border: 1px solid var(--line); border-radius: 12px;
  }
  .avatar {
    flex: none; width: 36px; height: 36px; display: grid; place-items: center;
    font-size: 13px; font-weight: 600; color: var(--accent);
    background: var(--card); border: 1px solid var(--line); border-radius: 50%;
  }
  .who { line-height: 1.35; }
  strong { display: block; font-weight: 550; }
  small, .place { font-size: 13px; color: var(--quiet); }
  .place { margin-left: auto; }
  button {
    width: 100%; padding: 11px; font: inherit; font-weight: 550; cursor: pointer;
    color: var(--on-accent); background: var(--accent); border: 0; border-radius: 12px;
  }
  button:hover { filter: brightness(1.08); }
  .quiet { margin-top: 6px; color: var(--quiet); background: none; }
  footer {
    margin-top: 18px; padding-top: 16px; font-size: 12.5px; text-align: center;
    color: var(--quiet); text-wrap: balance; border-top: 1px solid var(--line);
  }
`;
