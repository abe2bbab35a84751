import { isThisComputer } from '../../common/page-address.ts';

/** The reason why the agent must not open an address. */
export type AgentBlockReason =
  'invalid-url' | 'scheme' | 'credentials' | 'loopback' | 'desk-service';

/**
 * Returns the reason why the agent must not open the address, or undefined if it may. Only checks
 * the address itself: a public host name that resolves to this computer is allowed.
 */
export function agentNavigationBlock(
  text: string,
  protectedUrls: readonly string[],
): AgentBlockReason | undefined {
  const address = URL.parse(text);
  if (!address) return 'invalid-url';
  if (address.protocol !== 'http:' && address.protocol !== 'https:') return 'scheme';
  if (hasCredentials(address)) return 'credentials';
  if (isProtectedUrl(address, protectedUrls)) return 'desk-service';
  return isThisComputer(address.hostname) ? 'loopback' : undefined;
}

/** Returns true if the address is one of these services, under any name of this computer. */
export function isProtectedUrl(address: URL, protectedUrls: readonly string[]): boolean {
  return protectedUrls.some((text) => {
    const service = URL.parse(text);
    if (!service || portOf(service) !== portOf(address)) return false;
    return (
      service.hostname === address.hostname ||
      (isThisComputer(service.hostname) && isThisComputer(address.hostname))
    );
  });
}

export function hasCredentials(address: URL): boolean {
  return address.username !== '' || address.password !== '';
}

function portOf({ port, protocol }: URL): string {
  return port || (protocol === 'https:' || protocol === 'wss:' ? '443' : '80');
}
