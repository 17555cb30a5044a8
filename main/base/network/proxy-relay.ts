import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import { pipeline, Transform, type Duplex } from 'node:stream'

// Programs that agents run must never learn the person's password for the proxy. They get the address of this relay, which passes their
// requests on to the proxy and signs in to it.

/** The proxy for a request without or with encryption. Its address may contain a login. */
type ProxyOf = (kind: 'http' | 'https') => string | undefined

/** Starts a relay that only this computer reaches. Returns its address, with a key that each request must give. */
export async function startProxyRelay(proxyOf: ProxyOf): Promise<string> {
  const key = randomBytes(24).toString('base64url')
  const expected = digest(basic(USER, key))
  const isAllowed = ({ headers }: IncomingMessage) => timingSafeEqual(digest(headers['proxy-authorization'] ?? ''), expected)
  const server = http.createServer((request, response) => {
    if (!isAllowed(request)) return void response.writeHead(407, ASKS).end()
    // A proxy may answer this with all that it was sent, also the login.
    if (request.method === 'TRACE') return void response.writeHead(405).end()
    passOn(request, response, proxyOf('http'))
  })
  server.on('connect', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy())
    if (!isAllowed(request))
      return void socket.end(`HTTP/1.1 407 ${http.STATUS_CODES[407]}\r\nProxy-Authenticate: ${ASKS['Proxy-Authenticate']}\r\n\r\n`)
    openTunnel(request, socket, head, proxyOf('https') ?? proxyOf('http'))
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  return `http://${USER}:${key}@127.0.0.1:${(server.address() as AddressInfo).port}`
}

const USER = 'tesselwick'
const ASKS = { 'Proxy-Authenticate': 'Basic realm="Tesselwick"' }
const basic = (user: string, password: string) => `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
const digest = (text: string) => createHash('sha256').update(text).digest()

function passOn(request: IncomingMessage, response: ServerResponse, proxy: string | undefined) {
  const { headers, method, url: path } = request
  const fail = () => (response.headersSent ? response.destroy() : response.writeHead(502).end())
  if (!proxy) return fail()
  const onward = toProxy(proxy, { method, path, headers }).on('error', fail)
  onward.on('response', (answer) => {
    // The program could only answer with its own key.
    if (answer.statusCode === 407) {
      answer.resume()
      return fail()
    }
    const { rawHeaders, statusCode = 502, statusMessage } = answer
    const login = String(onward.getHeader('proxy-authorization') ?? '').replace('Basic ', '')
    // Some proxies repeat in their error pages what they were asked with.
    if (login && statusCode >= 400) {
      const shown = rawHeaders.map((each) => each.replaceAll(login, hidden))
      response.writeHead(statusCode, statusMessage, shown)
      return void pipeline(answer, without(login), response, () => {})
    }
    response.writeHead(statusCode, statusMessage, rawHeaders)
    pipeline(answer, response, () => {})
  })
  pipeline(request, onward, () => {})
  response.on('close', () => onward.destroy())
}

const hidden = (secret: string) => '*'.repeat(secret.length)

/** Hides a secret in what passes, also where it comes in two pieces. The length stays the same. */
function without(secret: string): Transform {
  let held = ''
  return new Transform({
    transform(piece: Buffer, _encoding, done) {
      const text = (held + piece.toString('latin1')).replaceAll(secret, hidden)
      const end = Math.max(0, text.length - secret.length + 1)
      held = text.slice(end)
      done(null, Buffer.from(text.slice(0, end), 'latin1'))
    },
    flush: (done) => done(null, Buffer.from(held, 'latin1')),
  })
}

function openTunnel({ headers, url: path }: IncomingMessage, socket: Duplex, head: Buffer, proxy: string | undefined) {
  const fail = () => socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
  if (!proxy) return fail()
  const onward = toProxy(proxy, { method: 'CONNECT', path, headers }).on('error', fail)
  onward.on('response', (answer) => {
    answer.resume()
    fail()
  })
  onward.on('connect', (answer, tunnel, first) => {
    if (answer.statusCode !== 200) {
      tunnel.destroy()
      return fail()
    }
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    socket.write(first)
    tunnel.write(head)
    socket.pipe(tunnel).pipe(socket)
    socket.on('close', () => tunnel.destroy())
    tunnel.on('error', () => socket.destroy()).on('close', () => socket.destroy())
  })
  socket.on('close', () => onward.destroy())
  onward.end()
}

type Onward = { method: string | undefined; path: string | undefined; headers: IncomingHttpHeaders }

function toProxy(proxy: string, { headers: { 'proxy-authorization': _key, ...headers }, ...request }: Onward) {
  const { hostname, password, port, protocol, username } = new URL(proxy)
  const login = username && { 'proxy-authorization': basic(decodeURIComponent(username), decodeURIComponent(password)) }
  const { request: send } = protocol === 'https:' ? https : http
  return send({
    ...request,
    hostname: hostname.replace(/^\[|\]$/g, ''),
    port: port || (protocol === 'https:' ? 443 : 80),
    headers: { ...headers, ...login },
  })
}
