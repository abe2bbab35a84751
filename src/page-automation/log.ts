import type { Log } from '../common/log.ts';

/**
 * The log of everything that has to do with the agent's browser. Of a failure it takes the class
 * (`errorClassOf`), never the message, which may quote a page.
 */
export type AgentBrowserLog = (message: string, errorClass?: string) => void;

export function createAgentBrowserLog(note: Log): AgentBrowserLog {
  return (message, errorClass) => {
    const line = errorClass === undefined ? message : `${message}; error=${errorClass}`;
    note(scrubAgentBrowserLine(line));
  };
}

/** What stands behind a scheme, up to a blank, without the punctuation of the sentence around it. */
const ADDRESS_REST = /(?<=[a-z\d+.-]:\/\/)[^\s"<>]*[^\s"<>()[\];,']/gi;

/** Leaves of each address the scheme, the host and the port. */
export function scrubAgentBrowserLine(line: string): string {
  return line.replace(ADDRESS_REST, (rest) => {
    const [authority = ''] = rest.split(/[/?#]/, 1);
    return authority.slice(authority.lastIndexOf('@') + 1);
  });
}
