import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/**
 * Node knows only the authorities that came with it. A company that looks into its people's traffic
 * has one of its own, which their computers trust.
 */
export function trustSystemCertificates(): void {
  const known = new Set(getCACertificates('default'));
  const others = getCACertificates('system').filter((certificate) => !known.has(certificate));
  // Mostly there are none, and taking over hundreds anew costs every start.
  if (others.length > 0) setDefaultCACertificates([...known, ...others]);
}
