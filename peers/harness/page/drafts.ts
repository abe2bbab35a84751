/**
 * Keeps what the user has typed but not sent, by conversation. The address of a conversation is its
 * key.
 */
export const drafts = {
  read: (conversation: string): string => localStorage.getItem(keyOf(conversation)) ?? '',
  save(conversation: string, text: string): void {
    if (text === '') localStorage.removeItem(keyOf(conversation));
    else localStorage.setItem(keyOf(conversation), text);
  },
};

const keyOf = (conversation: string) => `draft ${conversation}`;

// Earlier versions kept one draft for all conversations.
const former = localStorage.getItem('draft');
localStorage.removeItem('draft');
if (former && drafts.read('#/new') === '') drafts.save('#/new', former);
