import type { Bilingual } from '../common/language.ts';

const NONE: Bilingual = { zh: '', en: '' };

/** Texts that the sign-in page has at every stage. */
export const loginPageTexts = {
  primaryBusyLabel: { zh: '正在打开浏览器…', en: 'Opening your browser…' },
  cancelLabel: { zh: '取消', en: 'Cancel' },
  copiedNotice: {
    zh: '已复制，请粘贴到浏览器中打开',
    en: 'Copied. Paste it into your browser to open it.',
  },
  copyFailedNotice: {
    zh: '登录链接已失效，请取消后重新登录。',
    en: 'The sign-in link is no longer valid. Cancel and sign in again.',
  },
  bridgeMissingNotice: {
    zh: '登录按钮没有响应：登录桥接没能加载。这是安装包的问题，重启不会修好它，请联系管理员。',
    en: 'These buttons do nothing: the sign-in bridge did not load. This is a problem with the installed app and restarting will not fix it — contact your administrator.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

export const loginStageTexts = {
  start: {
    heading: { zh: '欢迎使用', en: 'Welcome' },
    summary: {
      zh: '连接账号，开始使用你的 AI',
      en: 'Connect your account to start using your AI',
    },
    primaryLabel: { zh: '登录', en: 'Sign in' },
    copyLinkLabel: NONE,
  },
  waiting: {
    heading: { zh: '正在浏览器中登录…', en: 'Signing in in your browser…' },
    summary: {
      zh: '在浏览器中完成登录后会自动回到这里。',
      en: 'Finish signing in in your browser and this window continues on its own.',
    },
    primaryLabel: NONE,
    copyLinkLabel: {
      zh: '浏览器没打开？复制登录链接',
      en: "Browser didn't open? Copy the sign-in link",
    },
  },
  unopened: {
    heading: { zh: '无法打开浏览器', en: 'Could not open your browser' },
    summary: {
      zh: '请复制登录链接，粘贴到任意浏览器中打开。登录后会自动回到这里。',
      en: 'Copy the sign-in link and open it in any browser. After you sign in, this window continues on its own.',
    },
    primaryLabel: NONE,
    copyLinkLabel: { zh: '复制登录链接', en: 'Copy the sign-in link' },
  },
  failed: {
    heading: { zh: '登录未完成，请重试', en: 'Sign-in was not completed. Please try again.' },
    summary: {
      zh: '浏览器里的登录没有完成，或者已经过期。',
      en: 'The sign-in in your browser did not finish, or it expired.',
    },
    primaryLabel: { zh: '重新登录', en: 'Sign in again' },
    copyLinkLabel: NONE,
  },
} as const satisfies Readonly<Record<string, Readonly<Record<string, Bilingual>>>>;

/** Texts that tell the user why they are back on the sign-in page. */
export const loginNoticeTexts = {
  'start-failed': {
    zh: '无法连接登录服务。请检查网络连接后再试一次。',
    en: 'Could not reach the sign-in service. Check your connection and try again.',
  },
  'clock-wrong': {
    zh: '无法安全连接登录服务：这台电脑的日期或时间可能不正确。请在系统设置中检查，然后再试一次。',
    en: 'Could not connect securely to the sign-in service. This computer’s date or time may be wrong. Check them in the system settings, then try again.',
  },
  'keychain-locked': {
    zh: '无法开始登录：系统密钥链已锁定或不可用。请再试一次，并在系统提示时解锁；如果没有出现提示，请联系管理员。',
    en: 'Sign-in could not start because the system keychain is locked or unavailable. Try again and unlock it when prompted. If no prompt appears, contact your administrator.',
  },
  'not-stored': {
    zh: '登录没有完成：无法在这台电脑上保存登录状态。请检查磁盘剩余空间，然后重新登录。',
    en: 'Sign-in did not finish because your session could not be saved on this computer. Check the free disk space, then sign in again.',
  },
  'not-invited': {
    zh: '登录成功，但这个账号还没有加入任何工作区。请联系管理员邀请你之后再登录。',
    en: 'You are signed in, but this account belongs to no workspace yet. Ask your administrator for an invitation, then sign in again.',
  },
  'profile-required': {
    zh: '登录成功，但这个账号还差一步：请先在网页端完善资料，然后回来重新登录。',
    en: 'You are signed in, but this account is one step short: complete your profile on the web, then sign in again.',
  },
  'session-lost': {
    zh: '登录状态在验证工作区之前就失效了。请重新登录。',
    en: 'The session ended before your workspace could be checked. Sign in again.',
  },
  'session-unreadable': {
    zh: '暂时无法读取已保存的登录状态，系统密钥链可能已锁定。请点击「登录」，并在系统提示时解锁。',
    en: 'Your saved sign-in could not be read. The system keychain may be locked. Click “Sign in” and unlock it when prompted.',
  },
  'session-expired': {
    zh: '登录状态已失效，需要重新登录。这不是你主动退出的：凭据可能已被吊销，或这台电脑超过 30 天没有使用。',
    en: 'Your session is no longer valid, so you have been signed out. This was not something you did: the credentials were revoked, or 30 days went by without this computer being used.',
  },
  'session-rejected': {
    zh: '登录状态已失效，请重新登录。',
    en: 'Your sign-in is no longer valid. Sign in again.',
  },
  'workspace-refused': {
    zh: '无法确认这个账号的工作区权限：服务器的回复这个版本读不懂。这可能是网络中间设备（公司代理、网关）拦下了请求。请稍后再试，或把这个提示告诉管理员。',
    en: 'Your workspace membership could not be confirmed: the server answered in a way this version does not understand. Something between this computer and the server — a corporate proxy or gateway — may have intercepted the request. Try again later, or show this message to your administrator.',
  },
  'no-organization': {
    zh: '登录成功，但这个账号还没有加入任何组织，所以用不了模型。请联系管理员把你加入组织后再登录。',
    en: 'You are signed in, but this account belongs to no organization, so no model is available. Ask your administrator to add you to one, then sign in again.',
  },
  'multiple-organizations': {
    zh: '这个账号同时属于多个组织，这个版本的 Orvane AI 还不能选择用哪一个，所以没有替你登录。请联系管理员处理后再登录。',
    en: 'This account belongs to more than one organization, and this version of Orvane AI cannot choose between them, so it did not sign you in. Ask your administrator, then sign in again.',
  },
  'organization-required': {
    zh: '这个版本开始按组织使用模型，需要重新登录一次。对话记录和设置都还在。',
    en: 'This version uses models on behalf of your organization, so you need to sign in once more. Your conversations and settings are still here.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

export const signOutTexts = {
  title: { zh: '退出登录', en: 'Sign out' },
  message: { zh: '确定退出登录？', en: 'Sign out?' },
  detail: {
    zh: '本机的对话和设置会保留。',
    en: 'Conversations and settings on this computer are kept.',
  },
  cancel: { zh: '取消', en: 'Cancel' },
  confirm: { zh: '退出登录', en: 'Sign out' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** {home} is the full path of the harness home. */
export const eraseTexts = {
  title: { zh: '彻底清除本机数据', en: 'Erase local data' },
  message: {
    zh: '永久删除这台电脑上的全部 Harness 数据？',
    en: 'Permanently erase all Harness data on this computer?',
  },
  whatIsDeleted: {
    zh: '将删除 {home} 下的全部内容：对话记录（sessions/）、模型凭证（.credentials.yaml）、设置（settings.yaml）和已安装的插件。',
    en: 'Everything under {home} is deleted: conversations (sessions/), model credentials (.credentials.yaml), settings (settings.yaml) and every installed plugin.',
  },
  noWayBack: {
    zh: '此操作不可撤销，本机没有备份。服务端上的账号和数据不受影响。',
    en: 'This cannot be undone and there is no local backup. Your account and its server-side data are not affected.',
  },
  nextSignIn: {
    zh: '下次登录需要重新安装 Profile 依赖，可能耗时数分钟。',
    en: 'The next sign-in has to install the profile dependencies again, which can take several minutes.',
  },
  cancel: { zh: '取消', en: 'Cancel' },
  confirm: { zh: '清除并退出登录', en: 'Erase and sign out' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** {home} is the full path of the harness home. Its copies are next to it. */
export const eraseFailedTexts = {
  title: eraseTexts.title,
  message: {
    zh: '部分本机数据未能清除',
    en: 'Some local data could not be erased',
  },
  detail: {
    zh: '你已退出登录，但有些文件无法删除。请退出应用，然后手动删除 {home}，以及同一位置中名称以「harness.」开头的文件夹。',
    en: 'You are signed out, but some files could not be deleted. Quit the app, then delete {home} and any folders next to it whose names start with “harness.”.',
  },
  close: { zh: '好', en: 'OK' },
} as const satisfies Readonly<Record<string, Bilingual>>;
