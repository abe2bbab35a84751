/** Shown to the user beside a connector, and to the agent as the result of a call. */
export const UNAVAILABLE_MESSAGE = '暂时不可用，请稍后再试';
export const NEEDS_RECONNECT_MESSAGE = '需重新连接';
export const NOT_CONNECTED_MESSAGE = '未连接';
export const GRANT_REVOKED_MESSAGE = '授权已被管理员收回，可重新连接';
export const NOT_GRANTED_MESSAGE = '管理员未对你开放此服务';
export const UNSUPPORTED_PROTOCOL_MESSAGE = '此服务使用的协议版本不受支持';
export const REQUEST_TIMEOUT_MESSAGE = '请求超时，请稍后再试';
export const UNCONFIRMED_CALL_TEXT =
  'This service did not confirm the call, so it is unknown whether it took effect. Check before you call it again.';
export const CONNECT_FAILED_TOOL_TEXT = 'Could not connect to this service (connect_failed).';

/** Failures of a connect before or after authorization. The OAuth client returns further codes. */
export const CONNECT_FAILURES = {
  encryptionUnavailable: {
    kind: 'failed',
    code: 'encryption-unavailable',
    message: '系统密钥链不可用，无法安全保存凭据',
  },
  unsupportedProtocol: {
    kind: 'failed',
    code: 'unsupported-protocol',
    message: UNSUPPORTED_PROTOCOL_MESSAGE,
  },
  timeout: { kind: 'failed', code: 'connect-timeout', message: '连接超时，请稍后再试' },
  unavailable: { kind: 'failed', code: 'unavailable', message: UNAVAILABLE_MESSAGE },
  notGranted: { kind: 'failed', code: 'scope_not_granted', message: NOT_GRANTED_MESSAGE },
} as const;
