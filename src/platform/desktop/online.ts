import { networkInterfaces } from 'node:os';

/** Addresses that a computer gives itself where nobody else gives it one. */
const LINK_LOCAL = /^(?:169\.254\.|fe[89ab])/i;

/** Whether the computer is in any network. */
export function isOnline(): boolean {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .some(({ internal, address }) => !internal && !LINK_LOCAL.test(address));
}
