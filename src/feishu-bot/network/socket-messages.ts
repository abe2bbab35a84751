import { isOneOf, isRecord, isText } from '../../common/records.ts';

export type SocketData = string | Uint8Array;

/** Command for the hidden page. The app chooses the ids of the sockets. */
export type FeishuSocketCommand = { readonly id: number } & (
  | { readonly act: 'open'; readonly url: string }
  | { readonly act: 'send'; readonly data: SocketData }
  | { readonly act: 'close' }
);

/** Event of one socket in the hidden page. */
export type FeishuSocketEvent = { readonly id: number } & (
  | { readonly type: 'open' | 'close' | 'error' }
  | { readonly type: 'message'; readonly data: SocketData }
);

export function isFeishuSocketEvent(value: unknown): value is FeishuSocketEvent {
  if (!isRecord(value) || !Number.isSafeInteger(value.id)) return false;
  if (value.type === 'message') return isText(value.data) || value.data instanceof Uint8Array;
  return isOneOf(['open', 'close', 'error'], value.type);
}
