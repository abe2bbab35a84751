import { agent } from './agent.ts';
import { queryElement } from './dom.ts';
import { applyTheme } from './settings.ts';
import { translated } from './texts.ts';
import { openWorkspace } from './workspace.ts';

const root = document.documentElement;
root.classList.toggle('mac', navigator.platform.startsWith('Mac'));
applyTheme();
// This call also tells the app's own dialogs on this page which language to use.
globalThis.__RAVK_LOCALE__?.read();

const start = await agent.start().catch(() => undefined);
const boot = queryElement('[data-ravk-boot]', HTMLElement);
if (!start) boot.textContent = translated('noAnswer');
else if (start.failedPlugins.length === 0) openWorkspace(start);
// The app recognizes a failed start by this English title.
else boot.textContent = ['Failed to load plugins', ...start.failedPlugins].join('\n');
