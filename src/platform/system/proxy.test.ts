/*
 * Feeds sample environments and sample output of the systems' programs to the parsers, without
 * running any of those programs. A route of '' means that a proxy is named but can't be used, null
 * that the source has none for this scheme.
 */
import { expect, test } from 'vitest';
import { fromEnvironment, readGsettings, readRegistry, readScutil } from './proxy.ts';

test.each([
  [{ HTTPS_PROXY: 'http://proxy.lan' }, 'PROXY proxy.lan:80'],
  [{ https_proxy: 'proxy.lan:3128', HTTPS_PROXY: 'http://other' }, 'PROXY proxy.lan:3128'],
  [{ all_proxy: 'socks5://user:pw@proxy.lan' }, 'SOCKS proxy.lan:1080'],
  [{ https_proxy: 'https://proxy.lan' }, 'HTTPS proxy.lan:443'],
  [{ https_proxy: '://' }, ''],
  [{ http_proxy: 'http://proxy.lan' }, undefined],
])('the environment %j means "%s" for secure addresses', (env, route) => {
  // A null setting shows as undefined here: http_proxy alone says nothing about secure addresses.
  expect(fromEnvironment('https', env)?.route).toBe(route);
});

test('the systems’ own settings are read', () => {
  const gnome = `org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy ignore-hosts ['localhost', '10.*']
org.gnome.system.proxy.https host 'proxy.lan'
org.gnome.system.proxy.https port 8080`;
  expect(readGsettings(gnome, 'https')).toEqual({ route: 'PROXY proxy.lan:8080', except: ['localhost', '10.*'] });
  // Host and port are still listed, but count only in manual mode.
  expect(readGsettings(gnome.replace('manual', 'none'), 'https')).toBe(null);

  const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
  }
  ExcludeSimpleHostnames : 1
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy.lan
}`;
  expect(readScutil(mac, 'https')).toEqual({ route: 'PROXY proxy.lan:8080', except: ['*.local', '<local>'] });
  expect(readScutil(mac, 'http')).toBe(null);

  const windows = `
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    http=a.lan:1;https=b.lan:2
    ProxyOverride    REG_SZ    *.lan;<local>\r\n`;
  // The carriage return at the end must not stick to the last exception.
  expect(readRegistry(windows, 'https')).toEqual({ route: 'PROXY b.lan:2', except: ['*.lan', '<local>'] });
  // Without "scheme=" in it, the one server serves both schemes.
  const withScheme = windows.replace('http=a.lan:1;https=b.lan:2', 'http://proxy.lan:8080');
  expect(readRegistry(withScheme, 'https')?.route).toBe('PROXY proxy.lan:8080');
});
