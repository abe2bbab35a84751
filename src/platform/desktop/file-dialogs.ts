import { type Bilingual, fillIn, menuLocaleOf, textsIn } from '../../common/language.ts';
import type { Dialogs, MessageOptions } from '../platform.ts';
import { type DesktopTools, MissingProgramError } from './desktop-tools.ts';

/** Opens the system's file dialogs. Names the program to install if the system has none. */
export function createFileDialogs(options: {
  readonly tools: Pick<DesktopTools, 'pick' | 'pickSavePath'>;
  readonly showMessage: Dialogs['showMessage'];
  readonly language: () => string | undefined;
}): Pick<Dialogs, 'pick' | 'pickSavePath'> {
  const { tools, showMessage, language } = options;

  /** Returns `cancelled` after the message, so that no caller asks the user to try again. */
  async function unlessMissing<Choice>(
    opening: Promise<Choice>,
    cancelled: Choice,
    owner: Parameters<Dialogs['showMessage']>[1],
  ): Promise<Choice> {
    try {
      return await opening;
    } catch (error) {
      if (!(error instanceof MissingProgramError)) throw error;
      await showMessage(describeMissingProgram(error.program, language()), owner);
      return cancelled;
    }
  }

  return Object.freeze({
    pick: (pickOptions, owner) => unlessMissing(tools.pick(pickOptions), [], owner),
    pickSavePath: (pickOptions, owner) =>
      unlessMissing(tools.pickSavePath(pickOptions), undefined, owner),
  });
}

const missingProgramTexts = {
  title: { zh: '缺少程序', en: 'Missing program' },
  message: { zh: '无法打开文件对话框', en: 'The file dialog can’t open' },
  detail: {
    zh: '这台电脑没有安装「{program}」。请用系统的软件管理工具安装它，然后再试一次。',
    en: '“{program}” is not installed on this computer. Install it with your system’s package manager, then try again.',
  },
  close: { zh: '关闭', en: 'Close' },
} as const satisfies Readonly<Record<string, Bilingual>>;

function describeMissingProgram(program: string, language: string | undefined): MessageOptions {
  const { title, message, detail, close } = textsIn(
    missingProgramTexts,
    menuLocaleOf(language) ?? 'zh',
  );
  return {
    title,
    message,
    detail: fillIn(detail, { program }),
    buttons: [close],
    defaultIndex: 0,
    cancelIndex: 0,
  };
}
