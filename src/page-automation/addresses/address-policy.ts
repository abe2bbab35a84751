/** Why the agent may not open an address. */
export type AgentBlockReason =
  'invalid-url' | 'scheme' | 'credentials' | 'loopback' | 'desk-service';

/**
 * What forbids the agent to open the address, if anything. It judges names alone: a public name that
 * leads to this computer passes.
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

/** Whether it leads to one of these services, by any name that this computer has for itself. */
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

/** By the browser's own rule and by the hosts files that systems come with. */
const OWN_NAMES =
  /^(.+\.)?localhost$|^localhost\.localdomain$|^localhost[46](\.localdomain[46])?$|^ip6-(localhost|loopback)$/;
/**
 * Addresses are in their shortest form here, however they were written. The one of zeros stands for
 * every address of this computer, and a connection to it arrives.
 */
const OWN_IPV4 = /^(127(\.\d+){3}|0\.0\.0\.0)$/;
const OWN_IPV6 = /^\[::1?\]$|^\[::(ffff:)?7f[\da-f]{2}:[\da-f]{1,4}\]$|^\[::ffff:0:0\]$/;

function isThisComputer(hostname: string): boolean {
  const name = hostname.replace(/\.$/, '');
  return OWN_NAMES.test(name) || OWN_IPV4.test(name) || OWN_IPV6.test(name);
}
