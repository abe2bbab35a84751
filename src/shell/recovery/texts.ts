import type { Bilingual } from '../../common/language.ts';

export const pageCrashedAgain: Bilingual = {
  zh: '窗口中的页面反复崩溃，应用需要关闭。请重新打开应用；如果反复出现，请更新或重新安装浏览器。',
  en: 'The app has to close because its page keeps crashing. Open the app again; if this keeps happening, update or reinstall the browser.',
};
