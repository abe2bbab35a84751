import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { ClickableElement } from '../snapshot/clickable-parts.ts';

type Commands = ProtocolMapping.Commands;
/** Name of a DevTools command, such as "Page.navigate". */
export type CommandName = keyof Commands;
export type CommandParameters<Name extends CommandName> = Commands[Name]['paramsType'];
export type CommandResult<Name extends CommandName> = Commands[Name]['returnType'];

/** A page that an agent session works with. */
export interface PageTab {
  readonly sessionId: string;
  /**
   * From the refs of the latest snapshot, such as "e1", to the browser's node IDs. Each snapshot
   * replaces the map, and each navigation clears it.
   */
  refs: ReadonlyMap<string, number>;
  /** The clickable element around each node of the latest snapshot, by node ID. */
  clickableParts?: ReadonlyMap<number, ClickableElement>;
  /** The latest list of tables for the agent. Only the actions on tables use it. */
  listedTables?: ListedTables;
}

export interface ListedTables {
  /** Address of the page when the tables were listed. */
  readonly url: string;
  /** Fingerprints of the tables "t1", "t2" and so on. */
  readonly fingerprints: readonly string[];
}

export interface PageInfo {
  readonly url: string;
  readonly title: string;
}

/**
 * The browser that owns a tab: the built-in one or the user's Chrome. Actions on pages use only
 * this interface, so they work in both. Each host gets only its own tabs.
 */
export interface PageHost {
  /** Maximum length of one part of a snapshot, in UTF-16 code units. */
  readonly snapshotMaxChars: number;
  /** True if the agent can click at a point of a screenshot. */
  readonly clicksByCoordinates: boolean;
  /** Default number of table rows in one result. */
  readonly tablePageRows: number;

  /**
   * Sends a DevTools command. Rejects with an `AgentBrowserError` if the host itself fails, with
   * the signal's reason if that fires, and otherwise with the browser's error.
   */
  command(
    tab: PageTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  pageInfo(tab: PageTab): PageInfo;
}

/**
 * Unchecked arguments from the agent. Each action checks those that it uses and ignores the others.
 */
export type ActionArguments = Readonly<Record<string, unknown>>;

/**
 * The page on which one request of the agent runs. The signal fires when the request is cancelled.
 */
export interface ActionContext<Host extends PageHost = PageHost, Tab extends PageTab = PageTab> {
  readonly host: Host;
  readonly tab: Tab;
  readonly signal: AbortSignal;
}

/** Sends a DevTools command to the page of the context. */
export function sendCommand<Name extends CommandName>(
  context: ActionContext,
  method: Name,
  ...parameters: CommandParameters<Name>
): Promise<CommandResult<Name>>;
export function sendCommand(
  { host, tab, signal }: ActionContext,
  method: string,
  parameters?: object,
): Promise<unknown> {
  return host.command(tab, method, parameters, signal);
}

/** An action that the agent can request by name. Its result is sent to the agent as JSON. */
export type PageAction<Host extends PageHost = PageHost, Tab extends PageTab = PageTab> = (
  context: ActionContext<Host, Tab>,
  values: ActionArguments,
) => Promise<object>;
