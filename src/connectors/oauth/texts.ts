import type { Bilingual } from '../../common/language.ts';

/** How an authorization has ended, as shown on the last page in the browser. */
export type CallbackPageOutcome = 'success' | 'cancelled' | 'not-granted' | 'failure';

/** Texts of the last page in the browser. {product} is the environment's product name. */
export const callbackTexts: Readonly<
  Record<CallbackPageOutcome, Readonly<Record<'title' | 'hint', Bilingual>>>
> = {
  success: {
    title: { zh: '授权成功', en: 'Authorized' },
    hint: { zh: '已完成，可以回到 {product}。', en: 'All done. You can return to {product}.' },
  },
  cancelled: {
    title: { zh: '授权已取消', en: 'Authorization cancelled' },
    hint: {
      zh: '已取消授权，可以回到 {product}。',
      en: 'You cancelled. You can return to {product}.',
    },
  },
  'not-granted': {
    title: { zh: '无法授权', en: "Can't authorize" },
    hint: {
      zh: '管理员未对你开放此服务。',
      en: "Your admin hasn't made this service available to you.",
    },
  },
  failure: {
    title: { zh: '授权未完成', en: 'Authorization incomplete' },
    hint: {
      zh: '授权没有完成，请回到 {product} 重试。',
      en: "Authorization didn't finish. Return to {product} and try again.",
    },
  },
};

/** Shown before each sign-in for a connector that the user has added. {connector} is its host. */
export const confirmSignInTexts = {
  title: { zh: '授权', en: 'Authorize' },
  message: {
    zh: '接下来请看清浏览器打开的是哪个网站',
    en: 'Check whose page opens in your browser',
  },
  detail: {
    zh: '如果你在那里允许访问，{connector} 就能使用你在该网站的账号。如果不希望这样，请在页面上拒绝。',
    en: 'If you allow access there, {connector} can use your account on that site. If you do not want this, decline there.',
  },
  cancel: { zh: '取消', en: 'Cancel' },
  continue: { zh: '继续', en: 'Continue' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** Shown when the system cannot open the sign-in page of a connector. */
export const signInLinkTexts = {
  title: { zh: '授权', en: 'Authorize' },
  message: { zh: '无法打开浏览器', en: 'Could not open your browser' },
  detail: {
    zh: '请复制授权链接，粘贴到这台电脑上的任意浏览器中打开。授权后会自动完成连接。',
    en: 'Copy the link and open it in any browser on this computer. After you authorize, the connection completes on its own.',
  },
  close: { zh: '关闭', en: 'Close' },
  copy: { zh: '复制链接', en: 'Copy link' },
} as const satisfies Readonly<Record<string, Bilingual>>;
