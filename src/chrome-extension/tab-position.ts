/**
 * Returns "in-front" if the tab has the keyboard focus, "shown" if it is the active tab of a window
 * without the focus, and otherwise "behind".
 */
export async function tabPosition(tabId: number): Promise<'in-front' | 'shown' | 'behind'> {
  const { active, windowId } = await chrome.tabs.get(tabId);
  if (!active) return 'behind';
  return (await chrome.windows.get(windowId)).focused ? 'in-front' : 'shown';
}
