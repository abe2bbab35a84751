import { isText } from '../../common/records.ts';

/** The bot can reach only this domain and its subdomains. */
const FEISHU_DOMAIN = 'feishu.cn';
const MAX_TARGET_LENGTH = 16_384;

/** Thrown if the relay refuses a request of the bot. */
export class FeishuRelayError extends Error {
  override readonly name = 'FeishuRelayError';
  readonly code: 'invalid-target' | 'redirect-limit' | 'write-redirect-refused';

  constructor(code: FeishuRelayError['code']) {
    super(code);
    this.code = code;
  }
}

/** Normalizes the address. Throws unless it is a secure address of Feishu. */
export function feishuNetworkTarget(value: unknown, scheme: 'https:' | 'wss:' = 'https:'): string {
  const url = isText(value) && value.length <= MAX_TARGET_LENGTH ? URL.parse(value) : null;
  const allowed =
    url?.protocol === scheme &&
    url.username === '' &&
    url.password === '' &&
    url.hash === '' &&
    // Empty for the scheme's default port, 443.
    url.port === '' &&
    `.${url.hostname}`.endsWith(`.${FEISHU_DOMAIN}`);
  if (!allowed) throw new FeishuRelayError('invalid-target');
  // Removes an empty fragment ("#"), which the WebSocket constructor rejects.
  url.hash = '';
  return url.href;
}
