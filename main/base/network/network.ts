import { subscribe } from 'node:diagnostics_channel'
import type { Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { textNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { Agent, Dispatcher } from 'undici'
import { captureFor } from '../capture-exception.ts'
import { writeWholeFile } from '../files/write-whole-file.ts'
import { logger } from '../logger.ts'
import { runProgram } from '../run-program.ts'
import { CERTIFICATE_VARIABLES, setNetworkVariables, variablesFor } from './network-variables.ts'
import { proxyFor, readProxySettings, type ProxySettings, type ProxySources } from './proxy-settings.ts'
import { startProxyRelay } from './proxy-relay.ts'
import { trustSystemCertificates } from './trusted-certificates.ts'

// How this computer reaches the network: through which proxies, and whose certificates it trusts. After `joinNetwork`, each `fetch` of this
// process follows that. Requests with a dispatcher of their own need one of `networkDispatcher`.

/** No start waits longer for the computer's settings. */
const JOIN_WITHIN_MS = 3000
/** People change networks while the app runs. Looking often would cost more than it brings. */
const LOOK_AGAIN_AFTER_MS = 10_000

/** As the computer's settings tell them. */
let proxies: ProxySettings = { direct: [] }
/** The logins with which the person has signed in to proxies since the start, by the proxy's host. */
const logins = new Map<string, ProxyLogin>()
let relay: Promise<string> | undefined
let sources: ProxySources | undefined
let lookedAt = -Infinity
let looking: Promise<void> | undefined
let certificatesFile: string | undefined
let isRouted = false
/** The open connections of all requests. */
const connections = new Set<Socket>()

type Joining = Partial<ProxySources> & {
  /** Where to put the trusted certificates for the programs that the app starts. */
  certificatesFile: string
}

/** Call this once, before the first request. */
export async function joinNetwork({ certificatesFile: file, ...given }: Joining): Promise<void> {
  sources = { environment: process.env, platform: process.platform, run: runProgram, ...given }
  const { environment } = sources
  const named = CERTIFICATE_VARIABLES.flatMap((name) => environment[name] || [])
  const trusting = trustSystemCertificates(named).then((certificates) => {
    const text = certificates.join('\n')
    if (textNow(file) !== text) writeWholeFile(file, text)
    certificatesFile = file
    return tellPrograms()
  })
  // Sign-ins and other requests fail too after the person has changed networks, and may be all that is sent.
  subscribe('undici:client:connectError', () => void lookAgain())
  subscribe('undici:client:connected', (connected) => {
    const { socket } = connected as { socket: Socket }
    connections.add(socket)
    socket.once('close', () => connections.delete(socket))
  })
  await settledWithin(Promise.all([lookAgain(), trusting.catch(captureFor('network'))]), JOIN_WITHIN_MS)
}

/**
 * Reads the computer's proxy settings again, unless that was done a moment ago. This happens whenever a server can't be reached. Call it to
 * wait for the answer.
 */
export function lookAgain(): Promise<void> {
  if (sources && performance.now() - lookedAt >= LOOK_AGAIN_AFTER_MS) {
    lookedAt = performance.now()
    looking = look(sources)
  }
  return looking ?? Promise.resolve()
}

async function look(from: ProxySources): Promise<void> {
  try {
    proxies = (await readProxySettings(from)) ?? proxies
    await tellPrograms()
    if (isRouted || !(proxies.http || proxies.https)) return
    isRouted = true
    logger.info('Requests go through the proxy that this computer is set to')
    const [{ setGlobalDispatcher }, dispatcher] = await Promise.all([import('undici'), networkDispatcher()])
    setGlobalDispatcher(dispatcher)
  } catch (error) {
    captureFor('network')(error)
  }
}

/** A proxy that wants a login is reached through the relay, so that no program gets that. */
async function tellPrograms(): Promise<void> {
  const needsLogin = (proxy: string | undefined) => !!proxy?.startsWith('http') && !!new URL(withLogin(proxy)).username
  if (needsLogin(proxies.http) || needsLogin(proxies.https)) relay ??= startProxyRelay((kind) => proxies[kind] && withLogin(proxies[kind]))
  const through = await relay
  const addressOf = (proxy: string | undefined) => (through && needsLogin(proxy) ? through : proxy)
  const [http, https] = [proxies.http, proxies.https].map(addressOf)
  setNetworkVariables(variablesFor({ certificatesFile, proxies: { ...proxies, ...(http && { http }), ...(https && { https }) } }))
}

type ProxyLogin = { user: string; password: string }

/** Call this when the person has signed in to the proxy at `origin`. From then on, all requests and programs get through it. */
export async function signInToProxy(origin: string, login: ProxyLogin): Promise<void> {
  const host = URL.parse(origin)?.host
  if (!host) return
  logins.set(host, login)
  await tellPrograms()
}

function withLogin(proxy: string): string {
  const address = new URL(proxy)
  const login = logins.get(address.host)
  if (!login) return proxy
  address.username = encodeURIComponent(login.user)
  address.password = encodeURIComponent(login.password)
  return address.href
}

/** Creates a dispatcher with limits of its own that follows the computer's settings, also when they change. */
export async function networkDispatcher(limits: Agent.Options = {}): Promise<Dispatcher> {
  const { Agent, ProxyAgent } = await import('undici')
  // Some proxies' connections don't take over the agent's limits.
  const { bodyTimeout, headersTimeout } = limits
  const agents = sinceWaking(() => ({
    direct: new Agent(limits),
    // Both kinds of address mean that the proxy looks up names, but only one is accepted.
    through: onceEach((uri) => new ProxyAgent({ ...limits, uri: uri.replace(/^socks5h:/, 'socks5:') })),
  }))
  return agents().direct.compose(() => (request, handler) => {
    const { direct, through } = agents()
    const proxy = request.origin && proxyOf(request.origin)
    return proxy ? through(proxy).dispatch({ bodyTimeout, headersTimeout, ...request }, handler) : direct.dispatch(request, handler)
  })
}

/** If the clock has moved this much further than the timers, the computer was asleep. */
const SLEPT_MS = 5000

/**
 * Makes something anew after the computer has slept. Connections from before may have died without a word, and a request over one of them
 * would wait for a quarter of an hour. Unused ones end by themselves.
 */
function sinceWaking<Made>(make: () => Made): () => Made {
  const sleptFor = () => Date.now() - performance.now()
  let known: { made: Made; at: number } | undefined
  return () => {
    const at = sleptFor()
    if (!known || Math.abs(at - known.at) > SLEPT_MS) known = { made: make(), at }
    return known.made
  }
}

/**
 * Ends the connections that no answer can reach any more, because this computer has lost the address that they come from: it slept and woke
 * in another network, or left one. The system itself would notice only after a minute.
 */
export function endLostConnections(isHere = isOwnAddress): void {
  for (const socket of connections) {
    if (!socket.localAddress || isHere(socket.localAddress)) continue
    socket.destroy(Object.assign(new Error('This computer has left the network of this connection'), { code: 'ECONNRESET' }))
  }
}

function isOwnAddress(address: string): boolean {
  const plain = address.replace(/^::ffff:|%.*$/g, '')
  if (plain.startsWith('127.')) return true
  return Object.values(networkInterfaces()).some((own) => own?.some((one) => one.address === plain))
}

/** The address of the proxy through which a server is reached, if any. It may contain a password. */
export function proxyOf(address: URL | string): string | undefined {
  const proxy = proxyFor(new URL(address), proxies)
  return proxy && withLogin(proxy)
}

/**
 * The login for the proxy at `origin`, if a server is reached through it: the person's, or the one that this computer's settings contain.
 * Browsers ignore the latter.
 */
export function proxyLogin(address: string, origin: string): ProxyLogin | undefined {
  const proxy = URL.parse(proxyOf(address) ?? '')
  if (!proxy?.username || proxy.host !== URL.parse(origin)?.host) return undefined
  return { user: decodeURIComponent(proxy.username), password: decodeURIComponent(proxy.password) }
}

/** Whether the computer chooses its proxies by a script, which the app doesn't run. */
export const hasProxyScript = (): boolean => proxies.hasScript === true
