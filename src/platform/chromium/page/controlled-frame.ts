/** The browser's element for an embedded view; it has no types of its own yet. */
export interface ControlledFrame extends HTMLElement {
  src: string;
  readonly request: {
    createWebRequestInterceptor(options: {
      readonly urlPatterns: readonly string[];
      readonly resourceTypes?: readonly string[];
      readonly blocking: boolean;
      readonly includeHeaders?: 'all';
    }): EventTarget;
  };
  setZoom(factor: number): Promise<void>;
  reload(): void;
}
