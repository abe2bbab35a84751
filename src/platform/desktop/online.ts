import { networkInterfaces } from 'node:os';

/** Matches addresses that a computer assigns to itself when the network provides none. */
const LINK_LOCAL = /^(?:169\.254\.|fe[89ab])/i;

/** Returns whether the computer is connected to a network. */
export function isOnline(): boolean {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .some(({ internal, address }) => !internal && !LINK_LOCAL.test(address));
}
