/** How it stands between this Chrome and the app: told to the person on the settings page. */
export type AppPresence = 'connected' | 'absent' | 'busy' | 'outdated';

const KEY = 'appPresence';

export async function readPresence(): Promise<AppPresence> {
  const stored = await chrome.storage.session.get<{ [KEY]?: AppPresence }>(KEY);
  return stored[KEY] ?? 'absent';
}

export async function savePresence(presence: AppPresence): Promise<void> {
  await chrome.storage.session.set({ [KEY]: presence });
}

export function onPresence(listener: (presence: AppPresence) => void): void {
  chrome.storage.session.onChanged.addListener(async (changes) => {
    if (changes[KEY]) listener(await readPresence());
  });
}
