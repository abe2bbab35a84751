export const outerStyle = `
:root {
  color-scheme: light dark;
  font: 14px/1.55 -apple-system, "Segoe UI", "Noto Sans", "Liberation Sans", "PingFang SC",
    "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
  color: light-dark(#1b1d1b, #f1f0ec);
  user-select: none;
}
html { height: 100%; overflow: hidden; zoom: var(--unzoom, 1); }
body { position: relative; width: 100%; height: 100%; margin: 0; }
.view, .page-dialog {
  position: absolute;
  inset: var(--page-top, 0) 0 0;
  width: 100%;
  height: auto;
}
.view[data-layer="over"] { z-index: 3; app-region: no-drag; }
.view[data-layer="in"] { z-index: 1; app-region: no-drag; }
.view[data-layer="behind"] { z-index: -1; }
/* Views have a zoom of their own. */
controlledframe {
  display: block;
  width: 100%;
  height: 100%;
  border: 0;
  zoom: calc(1 / var(--unzoom, 1));
}

.drag-strip {
  position: absolute;
  inset: 0 0 auto;
  font-size: 12.5px;
  font-weight: 600;
  line-height: 22px;
  text-align: center;
  color: light-dark(#5d615c, #a8a9a4);
  app-region: drag;
}
/* A maximized window has no edge, and its buttons are a little lower. */
@media (display-state: maximized) {
  .drag-strip { line-height: 28px; }
}
.page-control { position: absolute; app-region: no-drag; }

.menu-button {
  position: absolute;
  inset: 0 auto auto 0;
  z-index: 3;
  width: 40px;
  height: 28px;
  padding: 0;
  border: 0;
  background: none;
  color: light-dark(#5d615c, #a8a9a4);
  app-region: no-drag;
}
.menu-button::before {
  content: "";
  display: block;
  width: 14px;
  height: 9px;
  margin: auto;
  background: linear-gradient(currentColor 1.5px, #0000 0) 0 0 / 100% 3.75px;
}
/* Above the page, in the corner where a Mac has the window's buttons. */
.over-page .menu-button { inset: 7px auto auto 12px; height: 34px; border-radius: 10px; }
.over-page.real-mac .menu-button { left: 76px; }
.menu-button:hover, .menu-button:has(~ .application[open]) { background: light-dark(#00000010, #ffffff16); }
.menu-button:focus-visible { outline: 2px solid light-dark(#1f5c4e, #9bd6c5); outline-offset: -3px; }

/* As large as the buttons of other windows, in the corner that the page leaves free. */
.window-buttons { position: absolute; inset: 0 0 auto auto; z-index: 3; display: flex; app-region: no-drag; }
.window-buttons button {
  width: 46px;
  height: 36px;
  padding: 0;
  border: 0;
  background: none;
  color: light-dark(#1b1d1b, #f1f0ec);
}
.window-buttons svg { display: block; width: 10px; height: 10px; margin: auto; fill: none; stroke: currentColor; }
.window-buttons button:hover { background: light-dark(#00000012, #ffffff1a); }
.window-buttons button:active { background: light-dark(#0000000a, #ffffff12); }
.window-buttons .close:hover { background: #c42b1c; color: #ffffff; }
.window-buttons .close:active { background: #b3271a; color: #ffffff; }
.window-buttons button:focus-visible { outline: 2px solid light-dark(#1f5c4e, #9bd6c5); outline-offset: -3px; }
@media (display-state: fullscreen) {
  .window-buttons { display: none; }
}

dialog {
  box-sizing: border-box;
  width: min(440px, calc(100vw - 48px));
  max-height: calc(100vh - 96px);
  padding: 26px 28px 22px;
  overflow: auto;
  scrollbar-width: thin;
  scrollbar-color: light-dark(#b5b8b2, #5b5c5e) transparent;
  border: 1px solid light-dark(#d8d8d1, #3a3a3f);
  border-radius: 16px;
  background: light-dark(#ffffff, #202023);
  color: inherit;
  box-shadow: 0 18px 60px rgb(0 0 0 / 28%);
  app-region: no-drag;
}
dialog::backdrop { background: rgb(0 0 0 / 30%); }
dialog h1, dialog p { margin: 0; overflow-wrap: anywhere; white-space: pre-line; }
dialog .title { margin-bottom: 6px; font-size: 12px; color: light-dark(#5d615c, #a8a9a4); }
dialog h1 { font-size: 17px; font-weight: 600; line-height: 1.4; text-wrap: balance; }
dialog .detail { margin-top: 8px; color: light-dark(#5d615c, #a8a9a4); text-wrap: pretty; }
dialog .buttons {
  display: flex;
  flex-wrap: wrap;
  justify-content: flex-end;
  gap: 12px;
  margin-top: 24px;
}
dialog button, dialog input {
  border: 1px solid light-dark(#d8d8d1, #3a3a3f);
  border-radius: 10px;
  color: inherit;
  font: inherit;
}
dialog button {
  min-width: 84px;
  min-height: 36px;
  padding: 6px 16px;
  background: light-dark(#ffffff, #2a2a2e);
  font-weight: 500;
}
dialog button:hover { background: light-dark(#f1f1ed, #333338); }
dialog button.default {
  border-color: transparent;
  background: light-dark(#1f5c4e, #9bd6c5);
  color: light-dark(#ffffff, #0b2620);
}
dialog button.default:hover { background: light-dark(#184a3f, #b0e2d3); }
dialog button:focus-visible { outline: 2px solid light-dark(#1f5c4e, #9bd6c5); outline-offset: 2px; }

/* Above its view and below the menus of the window. */
.page-dialog { z-index: 2; box-sizing: border-box; padding: 20px; overflow: auto; }
.page-dialog dialog {
  position: static;
  display: flex;
  flex-direction: column;
  width: min(440px, 100%);
  max-height: 100%;
  overflow: hidden;
  box-shadow: 0 4px 18px rgb(0 0 0 / 20%);
}
.page-dialog .detail { overflow: auto; scrollbar-width: thin; color: inherit; }
.page-dialog .detail[hidden] { display: none; }
.page-dialog input {
  margin-top: 14px;
  padding: 7px 11px;
  background: light-dark(#ffffff, #161618);
}
.page-dialog input:focus { outline: 2px solid light-dark(#1f5c4e, #9bd6c5); outline-offset: -1px; }

dialog.menu {
  width: max-content;
  min-width: 200px;
  max-width: calc(100vw - 12px);
  max-height: calc(100vh - 12px);
  margin: 0;
  padding: 5px;
  outline: 0;
  border-radius: 10px;
  box-shadow: 0 8px 30px rgb(0 0 0 / 22%);
  font-size: 13px;
  line-height: 18px;
}
.menu::backdrop { background: none; }
.menu hr { margin: 4px 12px; border: 0; border-top: 1px solid light-dark(#e6e6e0, #37373c); }
.menu h2 {
  margin: 0;
  padding: 6px 12px 2px;
  font-size: 11.5px;
  font-weight: 600;
  color: light-dark(#5d615c, #a8a9a4);
}
.menu [role=group]:not(:first-child) h2 { margin-top: 5px; border-top: 1px solid light-dark(#e6e6e0, #37373c); }
dialog.menu button {
  display: flex;
  justify-content: space-between;
  gap: 36px;
  width: 100%;
  min-height: 0;
  padding: 3px 12px;
  border: 0;
  border-radius: 6px;
  background: none;
  font-weight: 400;
  text-align: start;
}
.menu kbd { font: inherit; color: light-dark(#74786f, #8f908b); white-space: nowrap; }
dialog.menu button:focus { outline: 0; background: light-dark(#1f5c4e, #2f6f60); color: #ffffff; }
.menu button:is(:focus, :disabled) kbd { color: inherit; }
.menu button:disabled { color: light-dark(#a3a69e, #6b6c69); }

.alone :is(.view, .menu-button, .window-buttons) { display: none; }
.alone dialog {
  width: 100%;
  /* Nearly the final width, because the window is still tiny when the height of the text is measured. */
  min-width: 470px;
  max-width: none;
  max-height: none;
  margin: 0;
  padding-top: 44px;
  border: 0;
  border-radius: 0;
  background: none;
  box-shadow: none;
}
.alone dialog::backdrop { background: none; }
`;
