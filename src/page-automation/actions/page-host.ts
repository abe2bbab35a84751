/** A page that an agent session works with. */
export interface PageTab {
  readonly sessionId: string;
  /**
   * From the refs of the latest snapshot ("e1", "e2" …) to the ids by which the browser knows their
   * elements. Each snapshot replaces the map, and each navigation empties it.
   */
  refs: ReadonlyMap<string, number>;
  /** What the agent was last told of the page's tables. Only the actions on tables use it. */
  listedTables?: ListedTables;
}

export interface ListedTables {
  /** The page's address then. */
  readonly url: string;
  /** Of "t1", "t2" …, in this order. */
  readonly fingerprints: readonly string[];
}

export interface PageInfo {
  readonly url: string;
  readonly title: string;
}

/**
 * Whoever owns the tabs. The actions on pages know no browser: the built-in one and the person's
 * Chrome are both such a host, and each gets only tabs of its own.
 */
export interface PageHost {
  /** The longest part of a snapshot, in UTF-16 units. */
  readonly snapshotMaxChars: number;
  /** Of a table, unless the agent asks for another number. */
  readonly tablePageRows: number;

  /**
   * One command of the DevTools protocol. Rejects with an `AgentBrowserError` when the host itself
   * fails, with the signal's reason when that fires, else with what the browser says.
   */
  command(
    tab: PageTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  pageInfo(tab: PageTab): PageInfo;
}

/** As the agent sends them: each action checks what it uses, and passes over the rest. */
export type ActionArguments = Readonly<Record<string, unknown>>;

/** One page, as one request of the agent's works there: for as long as somebody waits for it. */
export interface ActionContext<Host extends PageHost = PageHost, Tab extends PageTab = PageTab> {
  readonly host: Host;
  readonly tab: Tab;
  readonly signal: AbortSignal;
}

/** One command of the DevTools protocol there. */
export function sendCommand(
  { host, tab, signal }: ActionContext,
  method: string,
  parameters?: object,
): Promise<Readonly<Record<string, unknown>>> {
  return host.command(tab, method, parameters, signal);
}

/** What the agent can ask for by a name. The answer goes back to it as JSON. */
export type PageAction<Host extends PageHost = PageHost, Tab extends PageTab = PageTab> = (
  context: ActionContext<Host, Tab>,
  values: ActionArguments,
) => Promise<object>;
