/**
 * Source of a regular expression for the whole label or placeholder of a password field. Labels that
 * only contain the word, such as "Email for password reset", belong to ordinary fields. Use it with
 * the flags "iu".
 */
export const PASSWORD_LABEL = [
  /^\W*((enter|your|current|old|new|confirm|repeat|retype|re-enter|account|login)\W+)*password(\W+(again|confirmation))?\W*$/,
  /^[^\p{L}]*(请|再次|输入|确认|设置|您的|你的|当前|原|旧|新|登录|账户|用户)*密码[^\p{L}]*$/u,
]
  .map(({ source }) => source)
  .join('|');
