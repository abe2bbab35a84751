import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseGnomeProxy,
  parseProxyVariables,
  parseRegistryProxy,
  parseScutilProxy,
  proxyFor,
} from './system-proxy.ts';

const PROXY = 'http://proxy.test:7890';
const EXPECTED = { http: PROXY, https: PROXY };

test("each system's proxy leads outside, and its exceptions do not", () => {
  const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.corp.test
    1 : 169.254/16
  }
  HTTPEnable : 1
  HTTPPort : 7890
  HTTPProxy : proxy.test
  HTTPSEnable : 1
  HTTPSPort : 7890
  HTTPSProxy : proxy.test
}`;
  const windows = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x1\r
    ProxyServer    REG_SZ    http=proxy.test:7890;https=proxy.test:7890\r
    ProxyOverride    REG_SZ    *.corp.test;169.254.*;<local>\r
`;
  const gnome = `org.gnome.system.proxy ignore-hosts ['*.corp.test', '169.254.0.0/16', '::1']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'proxy.test'
org.gnome.system.proxy.http port 7890
org.gnome.system.proxy.https host 'proxy.test'
org.gnome.system.proxy.https port 7890
`;
  const variables = {
    HTTPS_PROXY: PROXY,
    http_proxy: 'proxy.test:7890',
    NO_PROXY: '.corp.test, 169.254.0.0/16',
  };
  for (const settings of [
    parseScutilProxy(mac),
    parseRegistryProxy(windows),
    parseGnomeProxy(gnome),
    parseProxyVariables(variables),
  ]) {
    const through = (address: string) => proxyFor(new URL(address), settings);
    assert.deepEqual(
      { http: through('http://a.test/'), https: through('https://a.test/') },
      EXPECTED,
    );
    for (const direct of [
      'https://wiki.corp.test',
      'http://169.254.1.2',
      'http://127.0.0.1:3000',
      'http://[::1]:1',
      'http://localhost',
    ]) {
      assert.equal(through(direct), undefined, direct);
    }
  }
});

test('ignores a proxy that is switched off or does not use HTTP', () => {
  const none = { http: undefined, https: undefined };
  const cases = [
    parseScutilProxy('HTTPSEnable : 0\n  HTTPSProxy : proxy.test\n  HTTPSPort : 1'),
    parseScutilProxy(''),
    parseRegistryProxy(
      '    ProxyEnable    REG_DWORD    0x0\n    ProxyServer    REG_SZ    proxy.test:1',
    ),
    parseRegistryProxy(
      '    ProxyEnable    REG_DWORD    0x1\n    ProxyServer    REG_SZ    socks=proxy.test:1',
    ),
    parseGnomeProxy(
      "org.gnome.system.proxy mode 'none'\norg.gnome.system.proxy.http host 'old.test'",
    ),
    parseProxyVariables({ ALL_PROXY: 'socks5://proxy.test:1' }),
  ];
  for (const { http, https } of cases) assert.deepEqual({ http, https }, none);
});
