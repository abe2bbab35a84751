import { find } from './dom.ts';

/** Who is signed in, at the foot of the sidebar. */
export function showAccount(): void {
  const session = globalThis.ravkSession;
  if (!session) return;
  const row = find('#account', HTMLElement);

  async function draw(): Promise<void> {
    const state = await session?.state();
    const name = state?.account?.displayName ?? state?.account?.email ?? '';
    find('.initials', HTMLElement, row).textContent = initialsOf(name);
    find('#person', HTMLElement).textContent = name;
    find('#workspace-name', HTMLElement).textContent =
      state?.workspaceName ?? state?.organizationName ?? '';
    row.hidden = state?.status !== 'signed-in';
  }

  find('button', HTMLButtonElement, row).onclick = () => session.signOut();
  session.onChanged(draw);
  draw();
}

function initialsOf(name: string): string {
  const words = name.split(/[\s@]+/);
  return words
    .slice(0, 2)
    .map(([first = '']) => first.toUpperCase())
    .join('');
}
