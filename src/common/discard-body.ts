/** Cancels a response whose body is not needed, which frees its connection. */
export function discardBody({ body }: Response): void {
  void body?.cancel().catch(() => undefined);
}
