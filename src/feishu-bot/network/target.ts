import { isText } from '../../common/records.ts';

/** With its subdomains all that the bot can reach. */
const FEISHU_DOMAIN = 'feishu.cn';
const LONGEST_TARGET = 16_384;

/** Why the bot's traffic is not carried any further. */
export class FeishuRelayError extends Error {
  override readonly name = 'FeishuRelayError';
  readonly code: 'invalid-target' | 'redirect-limit' | 'write-redirect-refused';

  constructor(code: FeishuRelayError['code']) {
    super(code);
    this.code = code;
  }
}

/** The address as the network takes it. Throws unless it leads to Feishu, by a secure way. */
export function feishuNetworkTarget(value: unknown, scheme: 'https:' | 'wss:' = 'https:'): string {
  const url = isText(value) && value.length <= LONGEST_TARGET ? URL.parse(value) : null;
  const allowed =
    url?.protocol === scheme &&
    url.username === '' &&
    url.password === '' &&
    url.hash === '' &&
    // That of the scheme, 443.
    url.port === '' &&
    `.${url.hostname}`.endsWith(`.${FEISHU_DOMAIN}`);
  if (!allowed) throw new FeishuRelayError('invalid-target');
  // Else a lone "#" would stay, which a WebSocket does not take.
  url.hash = '';
  return url.href;
}
