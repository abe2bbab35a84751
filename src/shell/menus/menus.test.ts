import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageRequestRegistry, RequestSender } from '../../common/page-channel.ts';
import type { Menu, MenuItem } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import { desktopRequests } from '../page-api.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { applicationMenus } from './application-menu.ts';
import type { MenuServices } from './commands.ts';
import { buildContextMenuTemplate, type ContextMenuTarget as Target } from './context-menu.ts';
import { startMenus } from './menus.ts';

/**
 * Writes a menu in one line. Disabled entries are in parentheses, and standard entries without a
 * label have their name.
 */
function read(items: readonly MenuItem[]): string {
  const texts = items.map((item) => {
    if (item === 'separator') return '|';
    const label = 'standard' in item ? (item.label ?? item.standard) : item.label;
    const enabled = 'standard' in item ? item.enabled : item.enabled?.();
    return enabled === false ? `(${label})` : label;
  });
  return texts.join(' ');
}

test('gives each system the menus that its users expect', () => {
  const menusOf = (system: 'darwin' | 'win32', locale: 'zh' | 'en') =>
    applicationMenus({
      system,
      locale,
      productName: 'Orvane AI',
      unavailable: () => [],
      run() {},
    }).map(({ label, items }) => `${label}: ${read(items)}`);
  assert.deepEqual(menusOf('darwin', 'zh'), [
    'Orvane AI: 关于 Orvane AI 检查更新… | 设置… | 隐藏 Orvane AI 隐藏其他 全部显示 | 退出 Orvane AI',
    '智能体: 重启智能体 查看智能体日志 | 退出登录…',
    '编辑: 撤销 重做 | 剪切 拷贝 粘贴 全选',
    '显示: 重新载入 开发者工具 | 实际大小 放大 缩小 | 进入全屏幕',
    '窗口: 最小化 关闭窗口',
    '帮助: 导出诊断信息…',
  ]);
  assert.deepEqual(menusOf('win32', 'en'), [
    'Agent: Restart Agent Show Agent Log | Sign Out… | Check for Updates… Settings… | quit',
    'Edit: undo redo | cut copy paste selectAll',
    'View: reload toggleDevTools | resetZoom zoomIn zoomOut | togglefullscreen',
    'Window: minimize close',
    'Help: Export Diagnostics…',
  ]);
});

test("changes the menu's language with the page's, if the app knows it", () => {
  const menus: string[] = [];
  const languages: string[] = [];
  let tell = (_language: unknown): unknown => assert.fail('no listener');
  const platform = {
    presentedSystem: 'linux',
    setApplicationMenu: ([first]: readonly Menu[]) => void menus.push(String(first?.label)),
    application: { setLanguage: (tag: string) => void languages.push(tag) },
  };
  const requests: PageRequestRegistry = {
    handle(declaration, handler) {
      if (declaration.channel !== desktopRequests.changeLocale.channel) return;
      tell = (language) => handler([language], { address: '' } as RequestSender);
    },
  };
  const services = {
    ...createTestCoreServices(platform),
    window: { shortcuts: {} },
    requests,
  } as AppServices;
  startMenus(services, {} as MenuServices);
  for (const language of ['en-US', 'fr', 'zh-Hant-TW', 'zh', null, ' EN_gb ']) tell(language);
  assert.deepEqual(menus, ['Agent', '智能体', 'Agent']);
  assert.deepEqual(languages, ['zh-CN', 'en-US']);
});

test('disables commands that need a signed-in user', () => {
  let agent: Menu | undefined;
  const platform = {
    presentedSystem: 'linux',
    setApplicationMenu([first]: readonly Menu[]) {
      agent = first;
    },
  };
  const requests: PageRequestRegistry = { handle() {} };
  const services = {
    ...createTestCoreServices(platform),
    window: { shortcuts: {} },
    requests,
  } as AppServices;
  startMenus(services, {} as MenuServices);
  const commands = () => read(agent?.items ?? []);
  assert.doesNotMatch(commands(), /\(/);
  services.wall.raise();
  assert.equal(
    commands(),
    '(Restart Agent) Show Agent Log Export Session Log… | (Sign Out…) | Check for Updates… (Settings…) | quit',
  );
});

test('offers the actions for the clicked element in the context menu', () => {
  const plain: Target = {
    link: undefined,
    hasSelection: false,
    hasImage: false,
    editable: false,
    can: { undo: false, redo: false, cut: false, copy: false, paste: true, selectAll: true },
  };
  const cases: readonly (readonly [target: Partial<Target>, expected: string])[] = [
    [{}, 'Select All'],
    [{ hasSelection: true }, 'Copy Select All'],
    [{ link: 'http://127.0.0.1:43130/#/x' }, 'Copy Link Address | Select All'],
    [{ link: 'https://localhost/' }, 'Copy Link Address | Select All'],
    [{ link: 'mailto:mei@example.org' }, 'Copy Link Address | Select All'],
    [
      { link: 'https://example.org/', hasImage: true },
      'Open Link in Browser Copy Link Address | Copy Image | Select All',
    ],
    [{ editable: true }, '(Undo) (Redo) | (Cut) (Copy) Paste | Select All'],
    // The page does not always know that there is something to copy.
    [{ editable: true, hasSelection: true }, '(Undo) (Redo) | (Cut) Copy Paste | Select All'],
  ];
  const actions = { openLink() {}, copyLink() {}, copyImage() {} };
  for (const [target, expected] of cases) {
    const template = buildContextMenuTemplate({ ...plain, ...target }, 'en', actions);
    assert.equal(read(template), expected);
  }
});
