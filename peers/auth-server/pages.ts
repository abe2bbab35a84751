import type { Bilingual, Language } from '../../src/common/language.ts';
import { emailOf, fullName, PEOPLE, type Person } from '../common/people.ts';

/** The pages that the system browser shows. `accept` is its "accept-language" header. */
export function signInPage(accept: string | undefined): string {
  const language = languageOf(accept);
  const say = (key: keyof typeof TEXTS) => TEXTS[key][language];
  const people = PEOPLE.map(
    (person, index) => `
      <label>
        <input type="radio" name="person" value="${person.id}"${index === 0 ? ' checked' : ''}>
        <span class="avatar" aria-hidden="true">${person.firstName[0]}${person.lastName[0]}</span>
        <span class="who">
          <strong>${fullName(person)}</strong>
          <small>${emailOf(person)}</small>
        </span>
        <span class="place">${placeOf(person, language)}</span>
      </label>`,
  );
  return page(
    language,
    say('title'),
    `<p>${say('question')}</p>
    <form method="post">
      <fieldset>
        <legend>${say('choose')}</legend>${people.join('')}
      </fieldset>
      <button name="decision" value="approve">${say('approve')}</button>
      <button name="decision" value="deny" class="quiet">${say('deny')}</button>
    </form>
    <footer>${say('about')}</footer>`,
  );
}

export function endedPage(outcome: 'approved' | 'denied' | 'gone', accept?: string): string {
  const language = languageOf(accept);
  const { title, text } = ENDS[outcome];
  return page(language, title[language], `<p>${text[language]}</p>`);
}

const TEXTS = {
  title: { zh: '登录 Orvane AI', en: 'Sign in to Orvane AI' },
  question: {
    zh: '这台电脑上的 Orvane AI 想要使用你的账号。',
    en: 'Orvane AI on this computer would like to use your account.',
  },
  choose: { zh: '选择账号', en: 'Choose an account' },
  approve: { zh: '登录', en: 'Sign in' },
  deny: { zh: '拒绝', en: 'Don’t allow' },
  about: {
    zh: '开发用登录页：这些人只存在于这台本地服务器中，无需密码。',
    en: 'For development. These people live only in this local server and need no password.',
  },
} as const satisfies Record<string, Bilingual>;

const PLACES = {
  none: { zh: '没有组织', en: 'No organization' },
  several: { zh: '多个组织', en: 'Several organizations' },
  notInvited: { zh: '未受邀请', en: 'Not invited' },
} as const satisfies Record<string, Bilingual>;

const ENDS = {
  approved: {
    title: { zh: '登录成功', en: 'You’re signed in' },
    text: {
      zh: '可以关闭此页面，回到 Orvane AI。',
      en: 'You can close this page and go back to Orvane AI.',
    },
  },
  denied: {
    title: { zh: '未登录', en: 'Not signed in' },
    text: {
      zh: 'Orvane AI 没有获得你的账号。可以关闭此页面。',
      en: 'Orvane AI did not get your account. You can close this page.',
    },
  },
  gone: {
    title: { zh: '此登录已结束', en: 'This sign-in has ended' },
    text: { zh: '请在 Orvane AI 中重新登录。', en: 'Start again from Orvane AI.' },
  },
} as const satisfies Record<string, Record<'title' | 'text', Bilingual>>;

function languageOf(accept = ''): Language {
  return accept.startsWith('zh') ? 'zh' : 'en';
}

function placeOf({ organizations, workspace }: Person, language: Language): string {
  if (organizations.length === 0) return PLACES.none[language];
  if (organizations.length > 1) return PLACES.several[language];
  return workspace?.name ?? PLACES.notInvited[language];
}

function page(language: Language, title: string, content: string): string {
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
