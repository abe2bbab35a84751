import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/**
 * Node knows only the authorities that came with it. A company that looks into its people's traffic
 * has one of its own, which their computers trust.
 */
export function trustSystemCertificates(): void {
  const known = [...getCACertificates('default'), ...getCACertificates('system')];
  setDefaultCACertificates([...new Set(known)]);
}
