/** Names of the window's own controls, as in Windows. */
export const controlTexts = {
  menu: { zh: '应用菜单', en: 'Application menu' },
  minimize: { zh: '最小化', en: 'Minimize' },
  maximize: { zh: '最大化', en: 'Maximize' },
  restore: { zh: '向下还原', en: 'Restore' },
  close: { zh: '关闭', en: 'Close' },
};
