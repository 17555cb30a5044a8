import { expect, test } from 'vitest'
import { variablesFor } from './network-variables.ts'
import { fromGnome, fromKde, fromMac, fromWindows, proxyFor, readProxySettings } from './proxy-settings.ts'

const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy.school.example
  ProxyAutoConfigEnable : 0
}`
const WINDOWS = String.raw`
HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Internet Settings
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    proxy.school.example:8080
    ProxyOverride    REG_SZ    192.168.*;*.school.example;<local>
`
const GNOME = `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8', '::1']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'proxy.school.example'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host 'proxy.school.example'
org.gnome.system.proxy.https port 8080
org.gnome.system.proxy.socks host ''
org.gnome.system.proxy.socks port 0`
const KDE =
  '[Proxy Settings]\nNoProxyFor=.near.example\nProxyType=1\nhttpProxy=http://proxy.school.example 8080\nhttpsProxy=http://proxy.school.example 8080\n'
/**
 * Ends in a slash because the parsers return the `href` of a parsed URL, which turns
 * `proxy.school.example:8080` into this form.
 */
const PROXY = 'http://proxy.school.example:8080/'

test('each system’s fixed proxy and its exceptions are followed', () => {
  // There is no `http` here: `HTTPEnable` is 0, and the output has no SOCKS proxy to fall back on.
  expect(fromMac(MAC)).toEqual({ https: PROXY, direct: ['*.local', '169.254/16'] })
  expect(fromWindows(WINDOWS)).toEqual({ http: PROXY, https: PROXY, direct: ['192.168.*', '*.school.example', '<local>'] })
  // With an `=` in it, the value is a list by protocol: it splits into `ftp` → `a:1` and `https` →
  // `b:2`, and only `http` and `https` are looked up.
  expect(fromWindows(WINDOWS.replace('proxy.school.example:8080', 'ftp=a:1;https=b:2')).https).toBe('http://b:2/')
  expect(fromGnome(GNOME)).toEqual({ http: PROXY, https: PROXY, direct: ['localhost', '10.0.0.0/8', '::1'] })
  expect(fromKde(KDE)).toEqual({ http: PROXY, https: PROXY, direct: ['.near.example'] })
})

test('a proxy that is switched off isn’t used, and a script is noticed', () => {
  expect(fromWindows(WINDOWS.replace('0x1', '0x0'))).toEqual({ direct: [] })
  expect(fromGnome(GNOME.replace('manual', 'none'))).toEqual({ direct: [] })
  expect(fromMac('')).toEqual({ direct: [] })
  expect(fromMac('  ProxyAutoConfigEnable : 1\n').hasScript).toBe(true)
  expect(fromWindows('    AutoConfigURL    REG_SZ    http://wpad/wpad.dat\r\n').hasScript).toBe(true)
  expect(fromGnome("org.gnome.system.proxy mode 'auto'").hasScript).toBe(true)
  expect(fromKde('ProxyType=2').hasScript).toBe(true)
})

test('the environment’s variables count before the system’s settings', async () => {
  let timedOut = false
  // Reads `timedOut` at each call, so setting the variable later changes what the next read gets.
  const run = async () => ({ code: 0, signal: null, stdout: GNOME, stderr: '', timedOut, truncated: false })
  const read = (environment: NodeJS.ProcessEnv) => readProxySettings({ environment, platform: 'linux', run })
  expect(await read({ ALL_PROXY: 'socks5://own:1080', no_proxy: 'a.example, b.example' })).toEqual({
    http: 'socks5://own:1080',
    https: 'socks5://own:1080',
    direct: ['a.example', 'b.example'],
  })
  // Exceptions alone don't count as a proxy from the environment, so GNOME's settings are used.
  expect((await read({ NO_PROXY: 'a.example' }))?.https).toBe(PROXY)
  // The app can't use this kind.
  expect(await read({ ALL_PROXY: 'socks4://own:1080' })).toEqual({ direct: [] })
  // A system that doesn't answer hasn't said that there is no proxy.
  timedOut = true
  expect(await read({})).toBeUndefined()
})

test('programs aren’t told of a SOCKS proxy, which many refuse', () => {
  const socks = 'socks5://own:1080'
  expect(variablesFor({ proxies: { http: socks, https: socks, direct: [] } })).toEqual({})
  expect(variablesFor({ proxies: { http: socks, https: PROXY, direct: [] } })).toMatchObject({ HTTPS_PROXY: PROXY })
})

test.each([
  ['https://api.example', [], true],
  ['http://localhost:11434', [], false],
  ['http://127.0.0.1:11434', [], false],
  ['http://[::1]:11434', [], false],
  ['http://0.0.0.0:11434', [], false],
  ['https://files.school.example', ['*.school.example'], false],
  ['https://school.example', ['.school.example'], false],
  ['https://preschool.example', ['school.example'], true],
  ['http://192.168.1.5:11434', ['192.168.*'], false],
  ['http://169.254.3.4', ['169.254/16'], false],
  ['http://11.0.0.1', ['10.0.0.0/8'], true],
  ['http://nas:8080', ['<local>'], false],
  ['http://nas.example:8080', ['<local>', 'nas.example:9090'], true],
  ['http://nas.example:8080', ['nas.example:8080'], false],
  ['https://api.example', ['*'], false],
])('%s with the exceptions %j: through the proxy %s', (address, direct, isProxied) => {
  expect(proxyFor(new URL(address), { http: PROXY, https: PROXY, direct }) !== undefined).toBe(isProxied)
})
