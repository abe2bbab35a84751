import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/**
 * Adds the system's certificate authorities to Node's own. A company proxy that inspects traffic
 * has a certificate that only the system trusts.
 */
export function trustSystemCertificates(): void {
  const known = new Set(getCACertificates('default'));
  const missing = getCACertificates('system').filter((certificate) => !known.has(certificate));
  // Replacing the list takes time at every start, and usually nothing is missing.
  if (missing.length > 0) setDefaultCACertificates([...known, ...missing]);
}
