/** Where a tab is for the user: with the keyboard, shown by a window that lacks it, or behind another tab. */
export async function tabPosition(tabId: number): Promise<'in-front' | 'shown' | 'behind'> {
  const { active, windowId } = await chrome.tabs.get(tabId);
  if (!active) return 'behind';
  return (await chrome.windows.get(windowId)).focused ? 'in-front' : 'shown';
}
