/** Private data that must not be in logs, or in a file which the user sends to others. */
export interface Redaction {
  /** Known secrets. They are also found as they appear in JSON and in addresses. */
  readonly secrets: readonly string[];
  readonly homeDir?: string | undefined;
}

export const REDACTED = '[REDACTED]';
/**
 * Shorter secrets, and plain words such as "admin", are also parts of other words. A gap there would
 * reveal them.
 */
const MIN_SECRET_LENGTH = 6;
const MIN_WORD_LENGTH = 8;
const MIN_HOME_LENGTH = 4;

/**
 * Matches a key and the separator before its value, which is a comma in a list of headers. There, the
 * next text is not a value if it is a key itself. A key starts only at the start of a word.
 */
const KEY =
  /(?<![\w.-])([\w.-]+)(?:\\*["']?\s*(?:=>?|[:：])|\\*["']\s*,(?=\s*\\*["'](?![\w.-]*\\*["']\s*:)))\s*/g;
/**
 * Matches "password", "passphrase", "key" and "token" in Chinese, whose words have no spaces. Before
 * the separator, there can be a bracket, a remark in brackets, or the word "is".
 */
const CHINESE_KEY =
  /(?:密码|口令|密钥|令牌)(?:[（(][^）)]{0,20}[）)])?[】」]?\s?[是为]?\\*["']?\s*(?:=>?|[:：])\s*/g;
const HEADER_KEY = /(?:authorization|\bcookie)$/i;
const SECRET_KEY =
  /token|secret|password|passwd|passphrase|passcode|pwd|credential|cookie|authorization|(?:api|access|account|private)[_-]?key|session[_-]?id|[_-]key$|(?:^|[_.-])(?:auth|pass|pw)$/i;
const SECRET_PARAMETER = /token|secret|key|code|signature|sig|password|auth/i;
/** Matches a number, or an object in JSON that contains only numbers. */
const COUNT = /^(?:\d+|\{(?:\\*["']\w+\\*["']\s*:\s*(?:\d+,?|\{)\s*)+)$/;

/**
 * Matches a command-line option, or an option in a list of arguments. A short option and its value
 * can be one word.
 */
const OPTION = /(?<![\w.-])(?:(--?[\w-]+)(?:[ \t]+|=|\\*["'],\s*(?=\\*["']))|-u)/gi;
/** Options whose value is a user name with a password. */
const ACCOUNT_OPTION = /^(?:-\w*u|--(?:proxy-)?user)$/i;
/** Short options for passwords, which mean something else to other programs. */
const PASSWORD_OPTIONS: readonly (readonly [program: RegExp, option: RegExp])[] = [
  // "-p" alone makes these programs ask for the password.
  [/\b(?:mysql|mariadb)/i, /(?<![\w.-])-p(?=[^\s"',]|["'][^\s"',])/g],
  [/\b(?:sshpass|mongo(?:sh|dump|restore)|(?:docker|podman) login)\b/i, shortOption('p')],
  [/\bredis-cli\b/i, shortOption('a')],
  [/\bsqlcmd\b/i, shortOption('P')],
];

/**
 * Matches a list of values. Text that was already redacted looks like one, and a rest of the value
 * may follow it.
 */
const LIST = /\[[^\]]*\]?[\w.~+/=%-]*/y;
/**
 * Matches an object in JSON up to the first closing brace, or the end of the line. Braces in quotes
 * belong to the values.
 */
const OBJECT = /\{(?=\\*["'])(?:"[^"\r\n]*"?|[^"}\r\n]+)*/y;
const OPENING_QUOTE = /(\\*)(["'`])/y;
/**
 * Matches up to the end of the line or of the quotes around the header. Quoted parameters belong to
 * the value.
 */
const HEADER_VALUE = /[^\r\n"']*(?:(?<==\\*)"[^"\r\n]*"?[^\r\n"']*)*/y;
const PLAIN_VALUE = /[^\s,;}&，；。]*/y;
const CHINESE_VALUE = /[^\s,;}，；。]*/y;
/** Matches an option's value. The next option is not a value. */
const OPTION_VALUE = /(?!-)[^\s"']*/y;

/**
 * Returns a function that removes secrets, account names and the user's home folder from a text. It
 * runs in linear time, because the text can be a megabyte long and come from anywhere. Create it once
 * for many texts: building the pattern of known secrets takes longer than a line of the log.
 */
export function createDiagnosticRedactor({
  secrets,
  homeDir = '',
}: Redaction): (text: string) => string {
  const known = secretPattern(secrets);
  const home = homePattern(homeDir);
  return (text) => {
    const withoutKnown = known ? text.replace(known, REDACTED) : text;
    const withoutHome = home ? withoutKnown.replace(home, '~') : withoutKnown;
    return redactSecrets(withoutHome, SECRET_KEY);
  };
}

/**
 * Removes everything that looks like a secret, and account names. `secretKey` matches the names of
 * values that are secret.
 */
export function redactSecrets(text: string, secretKey: RegExp): string {
  // Private keys come first, or only their first word would be removed as a value.
  return [
    redactPrivateKeys,
    redactAddresses,
    redactOptions,
    redactPasswordOptions,
    (rest: string) => redactNamedValues(rest, secretKey),
    redactChineseValues,
    redactTokens,
    redactAccountNames,
  ].reduce((rest, step) => step(rest), text);
}

function secretPattern(secrets: readonly string[]): RegExp | undefined {
  const forms = secrets
    .filter(({ length }) => length >= MIN_SECRET_LENGTH)
    .filter((secret) => secret.length >= MIN_WORD_LENGTH || !/^\p{L}+$/u.test(secret))
    .flatMap((secret) => {
      const inJson = escapeJson(secret);
      return [secret, inJson, escapeJson(inJson), encodeURIComponent(secret.toWellFormed())];
    })
    // Long secrets come first, because a short one may be the start of another.
    .toSorted((a, b) => b.length - a.length);
  if (forms.length === 0) return undefined;
  return new RegExp([...new Set(forms)].map(RegExp.escape).join('|'), 'g');
}

/** Returns the text as it appears in JSON, without quotes around it. */
function escapeJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}

/**
 * Matches the home folder. On Windows, paths also appear with doubled or forward slashes, and in
 * any letter case.
 */
function homePattern(homeDir: string): RegExp | undefined {
  const home = homeDir.replace(/(?<![\\/])[\\/]+$/, '');
  if (home.length < MIN_HOME_LENGTH) return undefined;
  const windows = home.includes('\\');
  const forms = windows
    ? [home.replaceAll('\\', '\\\\'), home, home.replaceAll('\\', '/')]
    : [home];
  const pattern = forms.map((form) => form.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('|');
  return new RegExp(`(?:${pattern})(?![\\p{L}\\p{N}_.-])`, windows ? 'giu' : 'gu');
}

/**
 * Removes private keys up to their last line, or the length of a long key if that line is missing.
 */
function redactPrivateKeys(text: string): string {
  return text.replace(
    /(-----BEGIN [A-Z ]{0,20}PRIVATE KEY(?: BLOCK)?-----)(?:(?!-----)[\s\S]){1,8000}/g,
    `$1${REDACTED}`,
  );
}

function redactAddresses(text: string): string {
  return (
    text
      .replace(/\b(bearer\s+)[^\s"',;]+/gi, `$1${REDACTED}`)
      .replace(/([?&#]([\w.-]+)=)[^&\s"'#<>]+/g, (whole, start: string, name: string) =>
        SECRET_PARAMETER.test(name) ? `${start}${REDACTED}` : whole,
      )
      // A token can be in place of the user name, without a password. Passwords with a slash make
      // an address invalid, and the error shows it.
      .replace(/(?<=\w):\/\/(?:[^\s/]+|[^\s/:@]*:(?!\d+\/)[^\s"'<>]{1,200})@/g, `://${REDACTED}@`)
      .replace(/\bhttps?:\/\/[^\s"'<>]+/gi, redactWebhook)
  );
}

/** Removes the path behind "hook" or "webhook". Everybody who knows it can write to the chat. */
function redactWebhook(address: string): string {
  return address.replace(/(\/(?:web)?hooks?\/|\/\/hooks\.[^/]+\/).+/i, `$1${REDACTED}`);
}

function redactOptions(text: string): string {
  return redactValues(text, OPTION, (name = '-u', from) => {
    const isAccount = ACCOUNT_OPTION.test(name);
    if (!isAccount && !SECRET_KEY.test(name)) return undefined;
    const { start, end } = findValue(text, from, OPTION_VALUE);
    if (!isAccount) return { start, end };
    const colon = text.slice(start, end).indexOf(':');
    return { start: colon < 0 ? end : start + colon + 1, end };
  });
}

function redactPasswordOptions(text: string): string {
  return text.replace(/.+/g, (line) =>
    PASSWORD_OPTIONS.reduce(
      (rest, [program, option]) =>
        program.test(rest)
          ? redactValues(rest, option, (_, from) => findValue(rest, from, OPTION_VALUE))
          : rest,
      line,
    ),
  );
}

/** Matches a short option whose value follows at once, after spaces, or as the next argument. */
function shortOption(letter: string): RegExp {
  return new RegExp(`(?<![\\w.-])-${letter}(?:[ \\t]+|\\\\*["'],\\s*(?=\\\\*["']))?`, 'g');
}

/** Removes whole headers, and values whose key names a secret. */
function redactNamedValues(text: string, secretKey: RegExp): string {
  return redactValues(text, KEY, (key = '', from) =>
    secretKey.test(key)
      ? findValue(text, from, HEADER_KEY.test(key) ? HEADER_VALUE : PLAIN_VALUE)
      : undefined,
  );
}

function redactChineseValues(text: string): string {
  return redactValues(text, CHINESE_KEY, (_, from) => findValue(text, from, CHINESE_VALUE));
}

/** Redacts the values of keys. `secretBehind` returns the part after a key that may be secret. */
function redactValues(
  text: string,
  keys: RegExp,
  secretBehind: (key: string | undefined, from: number) => Span | undefined,
): string {
  let result = '';
  let copied = 0;
  keys.lastIndex = 0;
  for (let match = keys.exec(text); match; match = keys.exec(text)) {
    const [, key] = match;
    const secret = secretBehind(key, keys.lastIndex);
    if (!secret) continue;
    const { start, end } = secret;
    if (end > start && !isCount(key, text.slice(start, end))) {
      result += `${text.slice(copied, start)}${REDACTED}`;
      copied = end;
    }
    keys.lastIndex = end;
  }
  return result + text.slice(copied);
}

/** Returns true for numbers such as "tokens: 512" or "pass 12", which are not secret. */
function isCount(key = '', value: string): boolean {
  return /token|^pass$/i.test(key) && COUNT.test(value);
}

interface Span {
  readonly start: number;
  readonly end: number;
}

function findValue(text: string, from: number, plain: RegExp): Span {
  const group = endOf(LIST, text, from) ?? endOf(OBJECT, text, from);
  if (group !== undefined) return { start: from, end: group };
  OPENING_QUOTE.lastIndex = from;
  const opening = OPENING_QUOTE.exec(text);
  if (!opening) return { start: from, end: endOf(plain, text, from) ?? from };
  const [whole, escapes = '', quote = ''] = opening;
  const start = from + whole.length;
  return { start, end: findClosingQuote(text, start, quote, escapes.length) };
}

/**
 * Returns the end of a quoted text or of its line. In nested JSON, the quotes are escaped, and
 * quotes inside the text once more.
 */
function findClosingQuote(text: string, start: number, quote: string, escapes: number): number {
  let backslashes = 0;
  for (let at = start; at < text.length; at += 1) {
    const character = text[at];
    if (character === '\n' || character === '\r') return at;
    if (character === quote && backslashes % (2 * (escapes + 1)) === escapes) return at - escapes;
    backslashes = character === '\\' ? backslashes + 1 : 0;
  }
  return text.length;
}

function endOf(pattern: RegExp, text: string, from: number): number | undefined {
  pattern.lastIndex = from;
  return pattern.test(text) ? pattern.lastIndex : undefined;
}

/** Matches tokens with a known prefix. */
const TOKEN =
  /\b(?:sk-[\w-]{8,}|gh[a-z]_\w{16,}|github_pat_\w{16,}|glpat-[\w-]{16,}|xox[a-z]-[\w-]{8,}|(?:npm|hf|[rs]k_live)_\w{20,}|AIza[\w-]{30,}|A[KS]IA[A-Z\d]{16}\b)/g;

function redactTokens(text: string): string {
  return (
    text
      .replace(TOKEN, REDACTED)
      // The second alternative skips other words, so that no part of them is tested again.
      .replace(/\beyJ(?:([\w-]{8,}\.[\w-]{8,}\.[\w-]{8,})|[\w-]*)/g, (whole, token?: string) =>
        token === undefined ? whole : REDACTED,
      )
  );
}

function redactAccountNames(text: string): string {
  return text
    .replace(/(\/(?:Users|home)\/)[^/\s"']+/g, '$1[USER]')
    .replace(/([a-z]:(?:\\{1,2}|\/)Users(?:\\{1,2}|\/))[^\\/\s"']+/gi, '$1[USER]');
}
