export interface OpenDialogRequest {
  /** True if the dialog should start a check. Otherwise, one is running. */
  readonly check: boolean;
}

export type OpenDialog = (request: OpenDialogRequest) => void;

/** Opens the update dialog: the page's own if it has registered one, or else the app's. */
export interface UpdateDialogRoute {
  open(request: OpenDialogRequest): void;
  /** Sends requests to the listener until the returned function is called. */
  take(listener: OpenDialog): () => void;
}

export function createUpdateDialogRoute(fallback: OpenDialog): UpdateDialogRoute {
  const listeners: OpenDialog[] = [];
  return Object.freeze<UpdateDialogRoute>({
    open(request) {
      const latest = listeners.at(-1);
      if (!latest) return fallback(request);
      try {
        latest({ check: request.check });
      } catch (error) {
        console.error(
          '[updater] the Harness UI could not open the update dialog; the app’s own is shown instead:',
          error,
        );
        fallback(request);
      }
    },
    take(listener) {
      if (typeof listener !== 'function') throw new TypeError('onOpenDialog needs a listener');
      let isRegistered = true;
      listeners.push(listener);
      return () => {
        if (isRegistered) listeners.splice(listeners.lastIndexOf(listener), 1);
        isRegistered = false;
      };
    },
  });
}
