/** Where the way to a connector's authorization server begins. */
export interface OAuthDiscovery {
  /** The connector's MCP endpoint. */
  readonly resource: string;
  /**
   * Its protected-resource metadata: at the well-known place, until the server's 401 names another. It
   * must lie on the endpoint's own origin.
   */
  readonly resourceMetadataUrl: string;
  /** The one to take of those that the metadata lists; absent: the first. */
  readonly preferredAuthorizationServer?: string | undefined;
}
