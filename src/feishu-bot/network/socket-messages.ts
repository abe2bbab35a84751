import { isOneOf, isRecord, isText } from '../../common/records.ts';

export type SocketData = string | Uint8Array;

/** What the hidden page is told to do with the socket of this id. */
export type FeishuSocketCommand = { readonly id: number } & (
  | { readonly act: 'open'; readonly url: string }
  | { readonly act: 'send'; readonly data: SocketData }
  | { readonly act: 'close' }
);

/** What it tells of one. */
export type FeishuSocketEvent = { readonly id: number } & (
  | { readonly type: 'open' | 'close' | 'error' }
  | { readonly type: 'message'; readonly data: SocketData }
);

export function isFeishuSocketEvent(value: unknown): value is FeishuSocketEvent {
  if (!isRecord(value) || !Number.isSafeInteger(value.id)) return false;
  if (value.type === 'message') return isText(value.data) || value.data instanceof Uint8Array;
  return isOneOf(['open', 'close', 'error'], value.type);
}
