import type { Bilingual } from '../../common/language.ts';

export const pageCrashedAgain: Bilingual = {
  zh: '窗口里的页面反复意外退出，应用只能停在这里。请重新启动应用；如果反复出现，请更新或重新安装浏览器。',
  en: 'The page in the window ended again and again, so the app has to stop here. Start it again; if this keeps happening, update or reinstall the browser.',
};
