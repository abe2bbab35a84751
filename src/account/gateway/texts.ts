import type { Bilingual } from '../../common/language.ts';

/** Errors of the relay itself. The agent shows them to the user. */
export const BROKER_COPY = {
  gateway_unreachable: {
    zh: '连不上 AI Gateway（{reason}），这次请求没有发出。请检查网络后重试；如果一直如此，请联系管理员。',
    en: 'Orvane AI could not reach AI Gateway ({reason}), so this request was not sent. Check your network and try again; if it keeps happening, ask an administrator.',
  },
  broker_not_running: {
    zh: 'Orvane AI 的本地模型转发服务没有运行，这次请求没有发出。请重新启动 Orvane AI。',
    en: "Orvane AI's local model relay is not running, so this request was not sent. Restart Orvane AI.",
  },
  not_signed_in: {
    zh: '你还没有登录 Orvane AI，没有凭据可以发给 AI Gateway。请重新登录。',
    en: 'Nobody is signed in to Orvane AI, so there is no credential to send to AI Gateway. Sign in again.',
  },
  invalid_broker_token: {
    zh: 'Orvane AI 的本地模型转发服务拒绝了这次请求：本地令牌不匹配。请重新启动 Orvane AI。',
    en: "Orvane AI's local model relay turned this request away because its local token did not match. Restart Orvane AI.",
  },
  forbidden_address: {
    zh: 'Orvane AI 的本地模型转发服务只接受本机发来的请求。',
    en: "Orvane AI's local model relay only serves this computer.",
  },
  unknown_route: {
    zh: 'Orvane AI 的本地模型转发服务不提供 {route}。',
    en: "Orvane AI's local model relay does not serve {route}.",
  },
  request_too_large: {
    zh: '这次请求的内容太大，没有发出。请减少附件或内容后重试。',
    en: 'This request is too large and was not sent. Remove some attachments or content, then try again.',
  },
  internal_error: {
    zh: 'Orvane AI 的本地模型转发服务处理这次请求时出错。请重试；如果一直如此，请重新启动 Orvane AI。',
    en: "Orvane AI's local model relay failed while handling this request. Try again; if it keeps happening, restart Orvane AI.",
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** Errors of the gateway, explained for the user. */
export const GATEWAY_COPY = {
  provider: {
    zh: 'AI Gateway 背后的模型服务暂时没有正常响应（{code}）。请稍后重试；如果一直如此，请联系管理员。',
    en: 'The model service behind AI Gateway did not respond properly ({code}). Try again shortly; if it keeps happening, ask an administrator.',
  },
  gateway: {
    zh: 'AI Gateway 暂时无法处理请求（{code}），这次请求没有发给模型。请稍后重试；如果一直如此，请联系管理员。',
    en: 'AI Gateway cannot handle requests right now ({code}), so this request never reached a model. Try again shortly; if it keeps happening, ask an administrator.',
  },
  unknown: {
    zh: 'AI Gateway 暂时不可用（{code}）。请稍后重试；如果一直如此，请联系管理员。',
    en: 'AI Gateway is not available right now ({code}). Try again shortly; if it keeps happening, ask an administrator.',
  },
  keyRejected: {
    zh: '模型服务的平台调用凭据被供应商拒绝了（{code}），这次请求没有完成，也没有产生消耗。这与你的登录无关，请联系管理员。',
    en: "The model provider behind AI Gateway refused the platform's own credentials ({code}), so this request did not complete and nothing was charged. This has nothing to do with your sign-in; ask an administrator.",
  },
  rateLimited: {
    zh: '请求太频繁，超过了每分钟的调用上限，请求没有发给模型。请稍等一分钟再发送。',
    en: 'Too many requests: you are over the per-minute limit, so this request never reached a model. Wait a minute, then send it again.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;
