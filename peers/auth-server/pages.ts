import type { Bilingual, Language } from '../../src/common/language.ts';
import { htmlPage, languageOf } from '../common/html-page.ts';
import { emailOf, fullName, TEST_USERS, type TestUser } from '../common/test-users.ts';

/** Returns the page that asks who signs in. `accept` is the browser's "accept-language" header. */
export function signInPage(accept: string | undefined): string {
  const language = languageOf(accept);
  const text = (key: keyof typeof TEXTS) => TEXTS[key][language];
  const people = TEST_USERS.map(
    (user, index) => `
      <label>
        <input type="radio" name="person" value="${user.id}"${index === 0 ? ' checked' : ''}>
        <span class="avatar" aria-hidden="true">${user.firstName[0]}${user.lastName[0]}</span>
        <span class="who">
          <strong>${fullName(user)}</strong>
          <small>${emailOf(user)}</small>
        </span>
        <span class="place">${placeOf(user, language)}</span>
      </label>`,
  );
  return htmlPage(
    language,
    text('title'),
    `<p>${text('question')}</p>
    <form method="post">
      <fieldset>
        <legend>${text('choose')}</legend>${people.join('')}
      </fieldset>
      <button name="decision" value="approve">${text('approve')}</button>
      <button name="decision" value="deny" class="quiet">${text('deny')}</button>
    </form>
    <footer>${text('about')}</footer>`,
  );
}

export function signInResultPage(outcome: 'approved' | 'denied' | 'gone', accept?: string): string {
  const language = languageOf(accept);
  const { title, text } = ENDS[outcome];
  return htmlPage(language, title[language], `<p>${text[language]}</p>`);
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
    zh: '开发用登录页：这些测试用户只存在于本地服务器上，无需密码。',
    en: 'For development. These test users exist only on this local server and need no password.',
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
      zh: 'Orvane AI 未获准使用你的账号。可以关闭此页面。',
      en: 'Orvane AI was not allowed to use your account. You can close this page.',
    },
  },
  gone: {
    title: { zh: '此登录已结束', en: 'This sign-in has ended' },
    text: { zh: '请在 Orvane AI 中重新登录。', en: 'Start again from Orvane AI.' },
  },
} as const satisfies Record<string, Record<'title' | 'text', Bilingual>>;

function placeOf({ organizations, workspace }: TestUser, language: Language): string {
  if (organizations.length === 0) return PLACES.none[language];
  if (organizations.length > 1) return PLACES.several[language];
  return workspace?.name ?? PLACES.notInvited[language];
}
