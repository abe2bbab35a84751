/**
 * Returns "in-front" if the tab has the keyboard, "shown" if it is the active tab of another
 * window, else "behind".
 */
export async function tabPosition(tabId: number): Promise<'in-front' | 'shown' | 'behind'> {
  const { active, windowId } = await chrome.tabs.get(tabId);
  if (!active) return 'behind';
  return (await chrome.windows.get(windowId)).focused ? 'in-front' : 'shown';
}
