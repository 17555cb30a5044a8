import { readFile } from 'node:fs/promises'
import { BlockList, isIP } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'

/** How this computer's programs are to reach the network. */
export type ProxySettings = {
  /** The proxies' addresses, for servers without and with encryption. */
  http?: string
  https?: string
  /** Servers that are reached without a proxy: names, networks, or patterns with `*`. */
  direct: readonly string[]
  /** A script would choose the proxy. It isn't run. */
  hasScript?: boolean
}

export type ProxySources = { environment: NodeJS.ProcessEnv; platform: NodeJS.Platform; run: RunProgram }

/** The environment's variables count first, as for most programs. Undefined if the system doesn't answer in time. */
export async function readProxySettings(sources: ProxySources): Promise<ProxySettings | undefined> {
  return fromEnvironment(sources.environment) ?? (await fromSystem(sources))
}

const separate = (list: string) => list.split(/[,;\s]+/).filter(Boolean)

function fromEnvironment(environment: NodeJS.ProcessEnv): ProxySettings | undefined {
  const named = (name: string) => environment[name] || environment[name.toUpperCase()]
  const every = named('all_proxy')
  const [http, https] = [named('http_proxy') ?? every, named('https_proxy') ?? every]
  return http || https ? settings({ http, https, direct: separate(named('no_proxy') ?? '') }) : undefined
}

/** The kinds of proxy that the app can use. With any other, each of its requests would fail. */
const USABLE = /^(?:https?|socks(?:5h?)?):/

/** Leaves out what isn't the address of a usable proxy. Many write one as `host:port`. */
function settings({ direct, http, https }: { direct: string[]; http?: string | undefined; https?: string | undefined }): ProxySettings {
  const addressOf = (proxy = '') => URL.parse(proxy.includes('://') ? proxy : `http://${proxy}`)?.href
  const [plain, secure] = [http, https].map((proxy) => {
    const address = addressOf(proxy)
    return address && USABLE.test(address) ? address : undefined
  })
  return { ...(plain && { http: plain }), ...(secure && { https: secure }), direct }
}

const SYSTEM_TIMEOUT_MS = 3000
const WINDOWS_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`

async function fromSystem({ environment, platform, run }: ProxySources): Promise<ProxySettings | undefined> {
  async function read(from: (output: string) => ProxySettings, program: string, ...args: string[]) {
    const { stdout, timedOut } = await run(program, args, { timeoutMs: SYSTEM_TIMEOUT_MS })
    return timedOut ? undefined : from(stdout)
  }
  if (platform === 'darwin') return read(fromMac, '/usr/sbin/scutil', '--proxy')
  if (platform === 'win32') return read(fromWindows, 'reg', 'query', WINDOWS_KEY)
  if (!/KDE/i.test(environment.XDG_CURRENT_DESKTOP ?? '')) return read(fromGnome, 'gsettings', 'list-recursively', 'org.gnome.system.proxy')
  const folder = environment.XDG_CONFIG_HOME || path.join(os.homedir(), '.config')
  // Without the file, nothing was ever set there.
  return fromKde(await readFile(path.join(folder, 'kioslaverc'), 'utf8').catch(() => ''))
}

const NO_PROXY: ProxySettings = { direct: [] }
const SCRIPT: ProxySettings = { direct: [], hasScript: true }

/** Reads the output of `scutil --proxy`. */
export function fromMac(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.+)$`, 'm').exec(output)?.[1]
  const proxy = (kind: string) => (value(`${kind}Enable`) === '1' ? `${value(`${kind}Proxy`)}:${value(`${kind}Port`)}` : undefined)
  const socks = proxy('SOCKS')
  const [http, https] = ['HTTP', 'HTTPS'].map((kind) => proxy(kind) ?? (socks && `socks5://${socks}`))
  const direct = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1]?.matchAll(/\d+ : (\S+)/g) ?? []
  if (http || https) return settings({ http, https, direct: Array.from(direct, ([, name = '']) => name) })
  return value('ProxyAutoConfigEnable') === '1' ? SCRIPT : NO_PROXY
}

/** Reads the values of the registry's key for internet settings. */
export function fromWindows(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm').exec(output)?.[1]
  const server = value('ProxyServer')
  if (server && Number(value('ProxyEnable'))) {
    // Either one proxy for everything, or one for each protocol.
    const each = new Map(separate(server).map((entry) => entry.split('=') as [string, string]))
    const [http, https] = server.includes('=') ? [each.get('http'), each.get('https')] : [server, server]
    return settings({ http, https, direct: separate(value('ProxyOverride') ?? '') })
  }
  return value('AutoConfigURL') ? SCRIPT : NO_PROXY
}

/** Reads the output of `gsettings list-recursively org.gnome.system.proxy`. */
export function fromGnome(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^org\\.gnome\\.system\\.proxy${name} '?(.*?)'?$`, 'm').exec(output)?.[1]
  const mode = value(' mode')
  if (mode !== 'manual') return mode === 'auto' ? SCRIPT : NO_PROXY
  const proxy = (kind: string) => value(`\\.${kind} host`) && `${value(`\\.${kind} host`)}:${value(`\\.${kind} port`)}`
  const socks = proxy('socks')
  const [http, https] = ['http', 'https'].map((kind) => proxy(kind) || (socks && `socks5://${socks}`))
  return settings({ http, https, direct: Array.from((value(' ignore-hosts') ?? '').matchAll(/'([^']+)'/g), ([, name = '']) => name) })
}

/** Reads KDE's file of network settings. */
export function fromKde(file: string): ProxySettings {
  const value = (name: string) => new RegExp(`^${name}=(.*)$`, 'm').exec(file)?.[1]
  const kind = value('ProxyType')
  if (kind !== '1') return kind === '2' || kind === '3' ? SCRIPT : NO_PROXY
  // A port follows after a space.
  const proxy = (name: string) =>
    value(name)
      ?.trim()
      .replace(/ (\d+)$/, ':$1')
  return settings({ http: proxy('httpProxy'), https: proxy('httpsProxy'), direct: separate(value('NoProxyFor') ?? '') })
}

/** The proxy through which a server is reached, if any. This computer's own servers never need one. */
export function proxyFor({ hostname, port, protocol }: URL, { direct, http, https }: ProxySettings): string | undefined {
  const proxy = /^(?:https|wss):$/.test(protocol) ? https : http
  const host = hostname.replace(/^\[|\]$|\.$/g, '').toLowerCase()
  if (!proxy || /^(?:(?:.+\.)?localhost|127\.[\d.]+|0\.0\.0\.0|::1?)$/.test(host)) return undefined
  return direct.some((entry) => covers(entry.toLowerCase(), host, port || (proxy === https ? '443' : '80'))) ? undefined : proxy
}

function covers(entry: string, host: string, port: string): boolean {
  if (entry === '<local>') return !/[.:]/.test(host)
  const [, start, bits] = /^([\d.]+|[\da-f:]+)\/(\d+)$/.exec(entry) ?? []
  if (start && bits) return isInNetwork(host, start, Number(bits))
  const [, name = entry, onPort = port] = /^([^:]+):(\d+)$/.exec(entry.replace(/^\w+:\/\//, '')) ?? []
  if (onPort !== port) return false
  const ending = name.replace(/^\*?\./, '')
  if (!ending.includes('*')) return host === ending || host.endsWith(`.${ending}`)
  return path.posix.matchesGlob(host, name)
}

function isInNetwork(host: string, start: string, bits: number): boolean {
  const family = start.includes(':') ? 'ipv6' : 'ipv4'
  if (isIP(host) !== (family === 'ipv6' ? 6 : 4)) return false
  // Macs shorten networks, as in `169.254/16`.
  const whole = family === 'ipv4' ? [...start.split('.'), '0', '0', '0'].slice(0, 4).join('.') : start
  if (!isIP(whole) || bits > (family === 'ipv6' ? 128 : 32)) return false
  const network = new BlockList()
  network.addSubnet(whole, bits, family)
  return network.check(host, family)
}
