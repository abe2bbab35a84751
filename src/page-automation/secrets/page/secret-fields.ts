declare global {
  /** All password fields found so far. Scripts of the page cannot access this variable. */
  var passwordFields: Map<HTMLInputElement, KnownPassword> | undefined;
}

/** A password field as it was when it last had a text. */
type KnownPassword = Pick<HTMLInputElement, 'value' | 'name' | 'placeholder' | 'id'>;

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * Decides for both browsers which fields are for passwords and verification codes. Nothing else
 * decides it. The agent must neither read nor fill them.
 *
 * Each call also remembers the page's password fields, because many pages turn them into text fields
 * to show the password. Closed components are searched only if an element inside is in `near`, or
 * was in an earlier call.
 */
export function secretFields(near: readonly Node[] = []) {
  /** Shorter texts, such as "1234", also occur by chance. */
  const MIN_UNMISTAKABLE_LENGTH = 6;
  /** Shorter texts are no passwords. Many pages have a password field for each digit of a PIN. */
  const MIN_PASSWORD_LENGTH = 4;
  const MAX_LABEL_LENGTH = 200;
  const NO_TEXT = [
    'a, button, select, summary',
    ...['button', 'checkbox', 'link', 'menuitem', 'option', 'radio', 'switch', 'tab'].map(
      (role) => `[role=${role}]`,
    ),
    ...['button', 'checkbox', 'color', 'file', 'hidden', 'image', 'radio', 'range'].map(
      (type) => `input[type=${type} i]`,
    ),
    'input[type=reset i], input[type=submit i]',
  ].join();
  const TEXT_FIELD = 'input, textarea, [role=textbox], [role=searchbox], [role=combobox]';

  // The whole label must name a password: "Email for password reset" belongs to an ordinary field.
  const PASSWORD_LABELS = [
    /^((please|enter|type|choose|create|set|provide|your|a|an|the|current|old|existing|previous|new|confirm|repeat|strong|secure|re ?type|re ?enter|verify|account|login|log in|sign in|user|admin|master|database|server|wi ?fi|network|payment) )*(password|passphrase)( (again|confirmation|here|required|optional|to (continue|confirm|proceed)))*$/,
    /^(请|請|再次|重新|重复|重複|输入|輸入|填写|填寫|设置|设定|設定|创建|确认|確認|您|你|的|当前|目前|原|旧|舊|新|登录|登陆|登入|账户|账号|帐户|帐号|帳戶|帳號|用户|支付|交易|取款|管理员|数据库|服务器|无线|网络|wi ?fi|\d|位| )*(密码|密碼|口令)( |确认|確認|必填)*$/,
    /^(passwort|kennwort|mot de passe|contraseña|senha|wachtwoord|пароль|パスワード|비밀번호)$/,
  ];
  const PASSWORD_NAME =
    /(^| )(password|passwd|passphrase|pwd|(user |login |new |old )pass)( (again|confirm|confirmation|repeat|new|old|current|input|field))*[ \d]*$/;
  const OTHER_NAME = /forgot|reset|recover|lost/;
  const CODE_WORDS = [
    /(^|[^a-z])(otp|totp|2fa|mfa)([^a-z]|$)/i,
    /one[-_ ]?time[-_ ]?(code|pass)/i,
    /(verify|verification|sms|auth|authentication|security)[-_ ]?code/i,
    /captcha|验证码|校验码|动态码|动态密码|短信码/i,
  ];

  globalThis.passwordFields ??= new Map();
  const passwordFields = globalThis.passwordFields;
  const nameOf = ({ name, placeholder, id }: KnownPassword) => name || placeholder || id;
  const trees = new Set<Document | ShadowRoot>([document]);
  for (const node of [...near, ...passwordFields.keys()]) {
    if (node.isConnected) trees.add(node.getRootNode() as Document | ShadowRoot);
  }
  const fields: TextField[] = [];
  for (const tree of trees) {
    for (const element of tree.querySelectorAll('*')) {
      const { shadowRoot, contentDocument }: Element & Partial<HTMLIFrameElement> = element;
      if (shadowRoot) trees.add(shadowRoot);
      if (contentDocument) trees.add(contentDocument);
    }
    fields.push(...tree.querySelectorAll<TextField>('input, textarea'));
    for (const field of tree.querySelectorAll<HTMLInputElement>('input[type=password i]')) {
      const { value, name, placeholder, id } = field;
      // Some pages empty the field when they show its text in another one.
      const last = value || passwordFields.get(field)?.value || '';
      passwordFields.set(field, { value: last, name, placeholder, id });
    }
  }

  /** Some pages reuse the element of a password field for their next question, such as "Company". */
  function wasPasswordField(element: Element): boolean {
    const field = element as HTMLInputElement;
    const known = passwordFields.get(field);
    return known !== undefined && nameOf(known) === nameOf(field);
  }

  /** Texts of password fields. A field that is gone may have got its last letters after the search. */
  const passwords = [...passwordFields].flatMap(([field, { value }]) => [
    { field, text: value },
    ...(wasPasswordField(field) ? [{ field, text: field.value }] : []),
  ]);

  function isHidden(field: Element): boolean {
    const { width, height, right, bottom } = field.getBoundingClientRect();
    const isOutside = right + scrollX <= 0 || bottom + scrollY <= 0;
    const isShown = field.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    return !isShown || isOutside || width < 2 || height < 2;
  }

  /** Some pages show the password in another field, and hide or remove its own. */
  function isPassword(text: string): boolean {
    if (text.length < MIN_PASSWORD_LENGTH) return false;
    const isUnmistakable = text.length >= MIN_UNMISTAKABLE_LENGTH;
    return passwords.some(
      (password) => password.text === text && (isUnmistakable || isHidden(password.field)),
    );
  }

  /** Returns the words of a label or name in lower case, with single spaces and without remarks. */
  function wordsOf(text: string | null | undefined): string {
    return (text ?? '')
      .slice(0, MAX_LABEL_LENGTH)
      .replace(/\([^)]*\)|（[^）]*）/g, ' ')
      .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim()
      .toLowerCase();
  }
  const namesPassword = (label: string | null | undefined) => {
    const words = wordsOf(label);
    return words !== '' && PASSWORD_LABELS.some((pattern) => pattern.test(words));
  };

  /** Returns the text of a label without that of links and buttons in it, such as "Show". */
  function ownTextOf(label: Element): string {
    const texts = document.createTreeWalker(label, NodeFilter.SHOW_TEXT);
    let text = '';
    while (texts.nextNode() && text.length < MAX_LABEL_LENGTH) {
      const { parentElement, nodeValue } = texts.currentNode;
      if (!parentElement?.closest('a, button, select, textarea')) text += ` ${nodeValue}`;
    }
    return text;
  }

  /** Fields whose `<label>` names a password. The property `labels` would search the whole page. */
  let labelled: ReadonlySet<Element | null> | undefined;
  const findLabelled = () =>
    new Set(
      [...trees]
        .flatMap((tree) => [...tree.querySelectorAll('label')])
        .filter((label) => namesPassword(ownTextOf(label)))
        .map(({ control }) => control),
    );

  function isNamedPassword(element: Element): boolean {
    const root = element.getRootNode() as Document | ShadowRoot;
    const references = (element.getAttribute('aria-labelledby') ?? '').split(/\s+/).filter(Boolean);
    labelled ??= findLabelled();
    return (
      labelled.has(element) ||
      ['aria-label', 'label', 'placeholder'].some((name) =>
        namesPassword(element.getAttribute(name)),
      ) ||
      references.some((id) => namesPassword(root.getElementById(id)?.textContent)) ||
      ['name', 'id'].some((name) => {
        const words = wordsOf(element.getAttribute(name));
        return PASSWORD_NAME.test(words) && !OTHER_NAME.test(words);
      })
    );
  }

  /** Returns true if the element is for a password or a verification code. */
  function isSecret(element: Element): boolean {
    const { value, isContentEditable }: Partial<HTMLInputElement> = element;
    if (wasPasswordField(element)) return true;
    if (element.matches(NO_TEXT)) return false;
    if (value && isPassword(value)) return true;

    const { autocomplete }: Partial<HTMLInputElement> = element;
    const purpose = autocomplete || element.getAttribute('autocomplete') || '';
    // Lists of options often have "new-password", only to turn off the browser's suggestions.
    const isList = element.matches('[role=combobox], [readonly]');
    if (/one-time-code/i.test(purpose)) return true;
    if (/password/i.test(isList ? purpose.replace(/new-password/i, '') : purpose)) return true;

    const words = ['name', 'id', 'aria-label', 'placeholder']
      .map((name) => element.getAttribute(name) ?? '')
      .join(' ');
    if (CODE_WORDS.some((code) => code.test(words))) return true;

    if (!isContentEditable && !element.matches(TEXT_FIELD)) return false;
    return isNamedPassword(element) || isInNamedComponent(element);
  }

  /** The label of a component belongs to the field inside, unless it has several. */
  function isInNamedComponent(element: Element): boolean {
    const root = element.getRootNode() as Document | ShadowRoot;
    if (!('host' in root)) return false;
    const inside = [...root.querySelectorAll(TEXT_FIELD)].filter((each) => !each.matches(NO_TEXT));
    if (inside.length > 1) return false;
    return root.host.matches('[type=password i]') || isNamedPassword(root.host);
  }

  /** Returns the fields that show a secret. */
  const findReadableFields = () =>
    fields.filter(
      (field) =>
        field.type !== 'password' && field.value !== '' && isSecret(field) && !isHidden(field),
    );

  const contentOf = (tree: Document | ShadowRoot) =>
    'host' in tree ? tree : (tree.documentElement ?? tree);

  /**
   * Returns the secrets that can be read on the page, except short ones. They may also be in other
   * places: the name of a checkbox, for example, contains the text of a field in its label.
   */
  function findShownTexts(): readonly string[] {
    // Old pages write "Password" into the field instead of a placeholder.
    const isUnmistakable = (text: string) =>
      text.length >= MIN_UNMISTAKABLE_LENGTH && !namesPassword(text);
    // Pages also turn off the browser's suggestions for a city with "new-password".
    const inFields = findReadableFields()
      .filter((field) => !/new-password/i.test(field.autocomplete) || isNamedPassword(field))
      .map(({ value }) => value);
    const others = new Set(passwords.map(({ text }) => text).filter(isUnmistakable));
    const contents = others.size > 0 ? [...trees].map((tree) => contentOf(tree).textContent) : [];
    const isInText = (text: string) => contents.some((content) => content?.includes(text));
    const isInName = (text: string) => {
      const names = ['alt', 'aria-label', 'placeholder', 'title'];
      const named = names.map((name) => `[${name}*="${CSS.escape(text)}"]`).join();
      return [...trees].some((tree) => tree.querySelector(named));
    };
    const readable = [...others].filter((text) => isInText(text) || isInName(text));
    // Most texts are read without the spaces at their ends.
    return [...inFields, ...readable]
      .flatMap((text) => [text, text.replace(/\s+/g, ' ').trim()])
      .filter(isUnmistakable);
  }

  let shown: readonly string[] | undefined;
  function shownTexts(): readonly string[] {
    shown ??= findShownTexts();
    return shown;
  }

  /** Masks secrets in a text. The name of an element also contains the texts of fields inside it. */
  function hideSecrets(text: string, named?: Element): string {
    const inside = [...(named?.querySelectorAll<TextField>('input, textarea') ?? [])]
      .filter((field) => field.value !== '' && isSecret(field))
      .map(({ value }) => value);
    return [...shownTexts(), ...inside].reduce(
      (rest, secret) => rest.replaceAll(secret, '••••••'),
      text,
    );
  }

  /** Returns the elements in which secrets can be read. */
  function shownIn(): readonly HTMLElement[] {
    const elements = new Set<HTMLElement>(findReadableFields());
    const texts = shownTexts();
    for (const tree of texts.length > 0 ? trees : []) {
      const nodes = document.createTreeWalker(contentOf(tree), NodeFilter.SHOW_TEXT);
      while (nodes.nextNode()) {
        const { nodeValue, parentElement } = nodes.currentNode;
        const isShown = texts.some((text) => nodeValue?.includes(text));
        if (isShown && parentElement) elements.add(parentElement);
      }
    }
    return [...elements];
  }

  /** Returns all fields and editors for secrets. */
  const allSecret = (): readonly Element[] =>
    [...trees]
      .flatMap((tree) => [...tree.querySelectorAll(`${TEXT_FIELD}, [contenteditable]`)])
      .filter(isSecret);

  return { isSecret, allSecret, shownTexts, shownIn, hideSecrets };
}
