/** The state of the connection to the app, as the settings page shows it. */
export type AppConnectionStatus = 'connected' | 'absent' | 'busy' | 'outdated';

const KEY = 'appPresence';

export async function readConnectionStatus(): Promise<AppConnectionStatus> {
  const stored = await chrome.storage.session.get<{ [KEY]?: AppConnectionStatus }>(KEY);
  return stored[KEY] ?? 'absent';
}

export async function saveConnectionStatus(status: AppConnectionStatus): Promise<void> {
  await chrome.storage.session.set({ [KEY]: status });
}

export function onConnectionStatusChange(listener: (status: AppConnectionStatus) => void): void {
  chrome.storage.session.onChanged.addListener(async (changes) => {
    if (changes[KEY]) listener(await readConnectionStatus());
  });
}
