import type { Log } from '../common/log.ts';

/**
 * Logs events of the agent's browser. For an error, pass only its class (`errorClassOf`): its
 * message can contain text from a page.
 */
export type AgentBrowserLog = (message: string, errorClass?: string) => void;

export function createAgentBrowserLog(writeLine: Log): AgentBrowserLog {
  return (message, errorClass) => {
    const line = errorClass === undefined ? message : `${message}; error=${errorClass}`;
    writeLine(scrubAgentBrowserLine(line));
  };
}

/** Matches the rest of a URL after its scheme, without punctuation of the sentence around it. */
const URL_AFTER_SCHEME = /(?<=[a-z\d+.-]:\/\/)[^\s"<>]*[^\s"<>()[\];,']/gi;

/** Reduces each address in the line to its scheme, host and port. */
export function scrubAgentBrowserLine(line: string): string {
  return line.replace(URL_AFTER_SCHEME, (rest) => {
    const [authority = ''] = rest.split(/[/?#]/, 1);
    return authority.slice(authority.lastIndexOf('@') + 1);
  });
}
