/** Names of the window's buttons, as in Windows. */
export const windowButtonTexts = {
  minimize: { zh: '最小化', en: 'Minimize' },
  maximize: { zh: '最大化', en: 'Maximize' },
  restore: { zh: '向下还原', en: 'Restore' },
  close: { zh: '关闭', en: 'Close' },
};
