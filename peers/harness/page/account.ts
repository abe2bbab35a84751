import { find } from './dom.ts';

/** Who is signed in, at the foot of the sidebar. */
export function showAccount(): void {
  const session = globalThis.ravkSession;
  if (!session) return;
  const row = find('#account', HTMLElement);

  const draw = async () => {
    const { status, account, workspaceName, organizationName } = await session.state();
    const name = account?.displayName ?? account?.email ?? '';
    find('.initials', HTMLElement, row).textContent = initialsOf(name);
    find('#person', HTMLElement).textContent = name;
    find('#workspace-name', HTMLElement).textContent = workspaceName ?? organizationName;
    row.hidden = status !== 'signed-in';
  };

  find('button', HTMLButtonElement, row).onclick = () => session.signOut();
  session.onChanged(draw);
  draw();
}

function initialsOf(name: string): string {
  const [first = '', second = ''] = name.split(/[\s@]+/);
  return (first.slice(0, 1) + second.slice(0, 1)).toUpperCase();
}
