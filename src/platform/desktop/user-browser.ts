import { type Bilingual, menuLocaleOf, textsIn } from '../../common/language.ts';
import type { Dialogs, Platform } from '../platform.ts';
import type { DesktopTools } from './desktop-tools.ts';

const failureTexts = {
  title: { zh: '链接', en: 'Link' },
  message: { zh: '无法在你的浏览器中打开', en: 'Your browser can’t open this link' },
  copy: { zh: '复制地址', en: 'Copy address' },
  close: { zh: '关闭', en: 'Close' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/**
 * Opens an address in the user's own browser, or an empty window without one. If that fails, the
 * user can copy the address.
 */
export async function openInUserBrowser(
  program: string,
  address: string,
  options: {
    readonly tools: Pick<DesktopTools, 'openUserBrowser'>;
    readonly showMessage: Dialogs['showMessage'];
    readonly clipboard: () => Platform['clipboard'];
    readonly language: string | undefined;
  },
): Promise<void> {
  const failure = await options.tools.openUserBrowser(program, address);
  if (!failure || !address) return;
  const texts = textsIn(failureTexts, menuLocaleOf(options.language) ?? 'zh');
  const choice = await options.showMessage({
    title: texts.title,
    message: texts.message,
    detail: `${address}\n\n${failure}`,
    buttons: [texts.close, texts.copy],
    defaultIndex: 1,
    cancelIndex: 0,
  });
  if (choice === 1) await options.clipboard().writeText(address);
}
