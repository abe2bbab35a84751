import { isPort } from '../../common/loopback.ts';
import { isRecord, isText } from '../../common/records.ts';

/** A database connection for the agent's workflows. */
export interface WorkflowSource extends WorkflowSourceSettings {
  /** May be empty. */
  readonly password: string;
}

export interface WorkflowSourceSettings {
  readonly id: string;
  readonly label: string;
  readonly host: string;
  readonly port: number;
  readonly database: string;
  readonly user: string;
  readonly tls: boolean;
}

/** If the password is undefined, the stored one is kept. */
export interface WorkflowSourceWrite extends WorkflowSourceSettings {
  readonly password: string | undefined;
}

const NAMES = ['id', 'label', 'host', 'port', 'database', 'user', 'password', 'tls'];
const SOURCE_ID =
  /^([\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}|0{8}(-0{4}){3}-0{12}|f{8}(-f{4}){3}-f{12})$/i;
const HOST = /^[a-z\d.:-]+$/i;

/** Returns true if the value is a UUID. */
export function isSourceId(value: unknown): value is string {
  return isText(value) && SOURCE_ID.test(value);
}

/** Returns undefined if the record is invalid or has unknown members. */
export function parseWorkflowSourceWrite(value: unknown): WorkflowSourceWrite | undefined {
  if (!isRecord(value) || !Object.keys(value).every((name) => NAMES.includes(name))) {
    return undefined;
  }
  const { id, port, database, user, password, tls = true } = value;
  const label = isText(value.label) ? value.label.trim() : undefined;
  const host = isText(value.host) ? value.host.trim() : undefined;
  const valid =
    isSourceId(id) &&
    isTextUpTo(100, label) &&
    isTextUpTo(253, host) &&
    HOST.test(host) &&
    isPort(port) &&
    isTextUpTo(100, database) &&
    isTextUpTo(100, user) &&
    (password === undefined || password === '' || isTextUpTo(4096, password)) &&
    typeof tls === 'boolean';
  return valid ? { id, label, host, port, database, user, password, tls } : undefined;
}

function isTextUpTo(maxLength: number, value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= maxLength;
}
