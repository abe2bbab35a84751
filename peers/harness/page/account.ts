import { queryElement } from './dom.ts';

/** Shows the signed-in user at the bottom of the sidebar. */
export function showAccount(): void {
  const session = globalThis.ravkSession;
  if (!session) return;
  const row = queryElement('#account', HTMLElement);

  const draw = async () => {
    const { status, account, workspaceName, organizationName } = await session.state();
    const name = account?.displayName ?? account?.email ?? '';
    queryElement('.initials', HTMLElement, row).textContent = initialsOf(name);
    queryElement('#user-name', HTMLElement).textContent = name;
    queryElement('#workspace-name', HTMLElement).textContent = workspaceName ?? organizationName;
    row.hidden = status !== 'signed-in';
  };

  queryElement('button', HTMLButtonElement, row).onclick = () => session.signOut();
  session.onChanged(draw);
  draw();
}

function initialsOf(name: string): string {
  const [first = '', second = ''] = name.split(/[\s@]+/);
  return (first.slice(0, 1) + second.slice(0, 1)).toUpperCase();
}
