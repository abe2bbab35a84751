export const reminderTexts = {
  title: { zh: '#{channel} · {who}', en: '#{channel} · {who}' },
  someone: { zh: '有人', en: 'Someone' },
  attachment: { zh: '[附件] {name}', en: '[Attachment] {name}' },
  attachments: { zh: '[{count} 个附件]', en: '[{count} attachments]' },
  empty: { zh: '点击查看', en: 'Click to view' },
  moreTitle: { zh: '还有 {count} 条新提醒', en: '{count} more new reminders' },
  moreBody: { zh: '点击打开云端空间查看。', en: 'Click to open the cloud space.' },
} as const;

export const chooseAttachmentsTitle = { zh: '选择附件', en: 'Choose attachments' } as const;
