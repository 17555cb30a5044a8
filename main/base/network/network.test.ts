import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import https from 'node:https'
import net, { type AddressInfo, type Server } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'

// A network with a proxy that opens encrypted connections, as schools and companies have it: its own authority signs for each site.
const folder = mkdtempSync(path.join(os.tmpdir(), 'network-'))
const at = (name: string) => path.join(folder, name)
const asked: string[] = []
let servers: Server[] = []
let proxyPort = 0

const listen = async (server: Server) => {
  servers.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

beforeAll(async () => {
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'ignore' })
  const key = ['-newkey', 'rsa:2048', '-nodes', '-days', '2']
  openssl('req', '-x509', ...key, '-keyout', 'ca.key', '-out', 'ca.pem', '-subj', '/CN=School', '-addext', 'keyUsage=critical,keyCertSign')
  const names = ['-addext', 'subjectAltName=DNS:api.provider.example']
  const signed = ['-CA', 'ca.pem', '-CAkey', 'ca.key', '-addext', 'basicConstraints=CA:FALSE']
  openssl('req', '-x509', ...key, '-keyout', 'site.key', '-out', 'site.pem', '-subj', '/CN=api.provider.example', ...names, ...signed)
  const site = https.createServer({ cert: readFileSync(at('site.pem')), key: readFileSync(at('site.key')) }, (_, answer) =>
    answer.end('models'),
  )
  const sitePort = await listen(site)
  const proxy = http.createServer((request, answer) => {
    asked.push(request.url ?? '')
    if (request.url !== 'http://plain.example/silent') answer.end('plain')
  })
  proxy.on('connect', (request, socket, head) => {
    asked.push(request.url ?? '')
    const onward = net.connect(sitePort, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      onward.write(head)
      onward.pipe(socket).pipe(onward)
    })
    for (const end of [socket, onward]) end.on('error', () => onward.destroy())
  })
  proxyPort = await listen(proxy)
})

afterAll(() => {
  for (const server of servers) server.close()
  servers = []
  rmSync(folder, { recursive: true, force: true })
})

/** Runs lines in a process of their own, because certificates and proxies are set for a whole process. */
async function inNetwork(lines: string, environment: Record<string, string>): Promise<unknown> {
  const script = at('run.mts')
  const modules = ['../../providers/proxy/send-to-provider.ts', './network.ts', './network-variables.ts'].map((file) =>
    JSON.stringify(new URL(file, import.meta.url).href),
  )
  writeFileSync(
    script,
    `const [{ sendToProvider }, network, { networkVariables }] = await Promise.all([${modules.map((file) => `import(${file})`).join()}])
    await network.joinNetwork({ certificatesFile: ${JSON.stringify(at('trusted.pem'))} })
    const asked = async (request) => { try { return await (await request).text() } catch (error) { return error.why ?? String(error.cause ?? error) } }
    const toProvider = (url) => asked(sendToProvider({ url, method: 'GET', headers: new Headers() }))
    ${lines}
    process.exit()`,
  )
  const child = spawn(process.execPath, [script], {
    env: { PATH: process.env.PATH, HOME: folder, ...environment },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr)])
  const answer = output.split('\n').findLast((line) => line.startsWith('{'))
  if (!answer) throw new Error(errors)
  return JSON.parse(answer)
}

const proxied = () => ({ https_proxy: `127.0.0.1:${proxyPort}`, HTTP_PROXY: `http://127.0.0.1:${proxyPort}`, NO_PROXY: '.near.example' })

test('models, other requests and programs get through a proxy whose certificate only the computer trusts', async () => {
  const answer = await inNetwork(
    `const own = (await import('node:http')).createServer((_, answer) => answer.end('own'))
    await new Promise((resolve) => own.listen(0, '127.0.0.1', resolve))
    const { execFileSync } = await import('node:child_process')
    const env = { PATH: process.env.PATH, ...networkVariables() }
    console.log(JSON.stringify({
      model: await toProvider('https://api.provider.example/v1/models'),
      other: await asked(fetch('https://api.provider.example/file')),
      plain: await asked(fetch('http://plain.example/')),
      own: await asked(fetch('http://localhost:' + own.address().port)),
      curl: execFileSync('curl', ['-sS', 'https://api.provider.example/'], { env }).toString(),
      node: execFileSync(process.execPath, ['-p', 'fetch("https://api.provider.example").then((answer) => answer.text()).then(console.log), ""'], { env }).toString().trim(),
      noProxy: env.NO_PROXY,
    }))`,
    { ...proxied(), SSL_CERT_FILE: at('ca.pem') },
  )
  const noProxy = 'localhost,127.0.0.1,::1,.near.example'
  expect(answer).toEqual({ model: 'models', other: 'models', plain: 'plain', own: 'own', curl: 'models', node: 'models', noProxy })
  expect(asked).toContain('api.provider.example:443')
})

test('only the proxy through which a server is reached gets the login from the settings', async () => {
  const asked = [
    ['https://a.example/', 'http://proxy.example:3128'],
    ['https://a.example/', 'http://a.example:3128'],
    ['https://a.near.example/', 'http://proxy.example:3128'],
  ]
  const logins = await inNetwork(
    `console.log(JSON.stringify({ logins: ${JSON.stringify(asked)}.map(([address, origin]) => network.proxyLogin(address, origin) ?? null) }))`,
    { https_proxy: 'http://ann:pa%24s@proxy.example:3128', NO_PROXY: '.near.example' },
  )
  expect(logins).toEqual({ logins: [{ user: 'ann', password: 'pa$s' }, null, null] })
})

test('a limit on silence also holds through a proxy, and each kind of SOCKS proxy is used', async () => {
  const silent = `console.log(JSON.stringify({
    silent: await asked(fetch('http://plain.example/silent', { dispatcher: await network.networkDispatcher({ headersTimeout: 100 }) })),
  }))`
  expect(await inNetwork(silent, proxied())).toEqual({ silent: expect.stringContaining('Headers Timeout') })
  const other = `console.log(JSON.stringify({ other: await asked(fetch('http://plain.example/')) }))`
  expect(await inNetwork(other, { ALL_PROXY: 'socks5h://127.0.0.1:9' })).toEqual({ other: expect.stringContaining('ECONNREFUSED') })
})

test('whatever request fails first after the person has changed networks, the next one uses the new network’s proxy', async () => {
  const answer = await inNetwork(
    `process.env.HTTP_PROXY = ${JSON.stringify(proxied().HTTP_PROXY)}
    const later = performance.now() + 60_000
    performance.now = () => later
    const closed = await asked(fetch('http://127.0.0.1:65534/'))
    await new Promise((resolve) => setTimeout(resolve, 500))
    console.log(JSON.stringify({ closed, next: await asked(fetch('http://plain.example/')) }))`,
    {},
  )
  expect(answer).toEqual({ closed: expect.stringContaining('ECONNREFUSED'), next: 'plain' })
})

test('after the computer has slept, no request waits for a connection that died meanwhile', async () => {
  const answer = await inNetwork(
    `const { createServer } = await import('node:http')
    let isAsleep = false
    const met = new WeakSet()
    const server = createServer((request, answer) => {
      // What was connected before the sleep gets no answer any more.
      if (isAsleep && met.has(request.socket)) return
      met.add(request.socket)
      answer.end('here')
    })
    await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
    const dispatcher = await network.networkDispatcher({ headersTimeout: 1000 })
    const ask = () => asked(fetch('http://127.0.0.1:' + server.address().port, { dispatcher }))
    const before = await ask()
    // Only now is the connection free for the next request.
    await new Promise((resolve) => setTimeout(resolve, 50))
    const now = Date.now
    isAsleep = true
    Date.now = () => now() + 3_600_000
    console.log(JSON.stringify({ before, after: await ask() }))`,
    {},
  )
  expect(answer).toEqual({ before: 'here', after: 'here' })
})

test('a reply that comes over an address which this computer has lost ends at once, and others go on', async () => {
  const answer = await inNetwork(
    `const { startProvider } = await import(${JSON.stringify(new URL('../../../tests/provider/start-provider.ts', import.meta.url).href)})
    const provider = await startProvider()
    provider.answer({ parts: ['It can be lo', new Promise(() => {})] })
    const body = JSON.stringify({ model: 'm', stream: true })
    const request = { url: provider.address + '/v1/chat/completions', method: 'POST', headers: new Headers(), body }
    const reader = (await sendToProvider(request)).body.getReader()
    const read = async () => { while (!(await reader.read()).done); return 'whole' }
    let ended
    const reading = read().catch((error) => { ended = String(error.cause ?? error) })
    const later = () => Promise.race([reading, new Promise((resolve) => setTimeout(resolve, 300))])
    network.endLostConnections()
    await later()
    const before = ended ?? 'goes on'
    network.endLostConnections((address) => address !== '127.0.0.1')
    await later()
    console.log(JSON.stringify({ before, after: ended }))`,
    {},
  )
  expect(answer).toEqual({ before: 'goes on', after: expect.stringContaining('has left the network') })
})

test('a person whose computer doesn’t trust the network, or whose proxy is closed, is told that the network is in between', async () => {
  const ask = `console.log(JSON.stringify({ said: await toProvider('https://api.provider.example/v1/models') }))`
  expect(await inNetwork(ask, proxied())).toEqual({ said: expect.stringMatching(/doesn’t trust the certificate .* in between/) })
  expect(await inNetwork(ask, { HTTPS_PROXY: 'http://127.0.0.1:9' })).toEqual({
    said: expect.stringMatching(/in between: its proxy, 127.0.0.1:9,/),
  })
})

test('a sign-in to the proxy counts for the app and for programs, which never get the password', async () => {
  const login = `Basic ${Buffer.from('ann:pa$s:1').toString('base64')}`
  const isSignedIn = (request: http.IncomingMessage) => request.headers['proxy-authorization'] === login
  const proxy = http.createServer((request, answer) => {
    if (!isSignedIn(request)) return void answer.writeHead(407, { 'proxy-authenticate': 'Basic realm="Firm"' }).end('who?')
    // Some repeat what they were asked with when they fail.
    if (request.url?.endsWith('/gone')) {
      answer.writeHead(502, { 'x-asked': login }).write(`No way: ${login.slice(0, 12)}`)
      return void setTimeout(() => answer.end(`${login.slice(12)}.`), 50)
    }
    // As the standard asks, a proxy answers TRACE with the request that it got.
    answer.end(request.method === 'TRACE' ? JSON.stringify(request.headers) : `plain ${request.url}`)
  })
  proxy.on('connect', (request, socket) => {
    if (!isSignedIn(request)) return socket.end('HTTP/1.1 407 Who\r\nProxy-Authenticate: Basic realm="Firm"\r\n\r\n')
    const onward = net.connect(proxyPort, '127.0.0.1', () => {
      onward.write('CONNECT api.provider.example:443 HTTP/1.1\r\n\r\n')
      onward.pipe(socket).pipe(onward)
    })
    for (const end of [socket, onward]) end.on('error', () => onward.destroy())
  })
  const origin = `http://127.0.0.1:${await listen(proxy)}`
  const lines = `
    const { execFile } = await import('node:child_process')
    const curl = (env, ...args) => new Promise((resolve) => execFile('curl', ['-sS', ...args], { env: { PATH: process.env.PATH, ...env } }, (error, stdout, stderr) => resolve(stdout || stderr)))
    const sites = ['https://api.provider.example/', 'http://plain.example/']
    const ask = async () => [...await Promise.all(sites.map((site) => asked(fetch(site)))), ...await Promise.all(sites.map((site) => curl(networkVariables(), site)))]
    const before = await ask()
    await network.signInToProxy('${origin}', { user: 'ann', password: 'pa$s:1' })
    const { http_proxy } = networkVariables()
    const stranger = new URL(http_proxy)
    stranger.password = 'guess'
    console.log(JSON.stringify({
      before,
      after: await ask(),
      known: JSON.stringify(networkVariables()).includes('pa'),
      traced: await curl(networkVariables(), '-X', 'TRACE', '-w', '%{http_code}', sites[1]),
      failed: await curl(networkVariables(), '-i', sites[1] + 'gone'),
      strangers: await Promise.all([stranger.href, stranger.origin].flatMap((http_proxy) => sites.map((site) => curl({ http_proxy, https_proxy: http_proxy }, '-o', '/dev/null', '-w', '%{http_code} %{http_connect}', site)))),
    }))`
  const answer = await inNetwork(lines, { http_proxy: origin, https_proxy: origin, SSL_CERT_FILE: at('ca.pem') })
  const plain = 'plain http://plain.example/'
  expect(answer).toEqual({
    before: [...Array(2).fill(expect.stringMatching(/cancelled|407/)), expect.stringContaining('407'), 'who?'],
    after: ['models', plain, 'models', plain],
    known: false,
    traced: '405',
    failed: expect.stringMatching(/x-asked: Basic \*+\r\n[^]*\r\n\r\nNo way: Basic \*{16}\.$/),
    strangers: ['000 407', '407 000', '000 407', '407 000'],
  })
})
