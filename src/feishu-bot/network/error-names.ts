import { errorClassOf } from '../../common/errors.ts';

/** Browser names of network errors, by the error code of Node.js. The bot gets these names. */
const NETWORK_ERRORS = new Map([
  ['ENOTFOUND', 'ERR_NAME_NOT_RESOLVED'],
  ['EAI_AGAIN', 'ERR_NAME_NOT_RESOLVED'],
  ['ECONNREFUSED', 'ERR_CONNECTION_REFUSED'],
  ['ECONNRESET', 'ERR_CONNECTION_RESET'],
  ['EPIPE', 'ERR_CONNECTION_RESET'],
  ['ETIMEDOUT', 'ERR_CONNECTION_TIMED_OUT'],
  ['TimeoutError', 'ERR_TIMED_OUT'],
  ['ENETUNREACH', 'ERR_INTERNET_DISCONNECTED'],
  ['EHOSTUNREACH', 'ERR_ADDRESS_UNREACHABLE'],
  ['ERR_PROXY_TUNNEL', 'ERR_TUNNEL_CONNECTION_FAILED'],
  ['CERT_HAS_EXPIRED', 'ERR_CERT_DATE_INVALID'],
  ['ERR_TLS_CERT_ALTNAME_INVALID', 'ERR_CERT_COMMON_NAME_INVALID'],
  ['DEPTH_ZERO_SELF_SIGNED_CERT', 'ERR_CERT_AUTHORITY_INVALID'],
  ['SELF_SIGNED_CERT_IN_CHAIN', 'ERR_CERT_AUTHORITY_INVALID'],
  ['UNABLE_TO_GET_ISSUER_CERT_LOCALLY', 'ERR_CERT_AUTHORITY_INVALID'],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'ERR_CERT_AUTHORITY_INVALID'],
]);

/** Returns undefined if browsers have no name for the error. */
export function networkErrorName(error: unknown): string | undefined {
  return NETWORK_ERRORS.get(errorClassOf(error));
}
