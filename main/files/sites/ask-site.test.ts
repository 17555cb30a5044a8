import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { thisWeb, type WebServices } from './ask-site.ts'
import { fetchIcon, SVG_TYPE } from './fetch-icon.ts'
import { fetchPageTitle } from './fetch-page-title.ts'
import { isOtherComputer, isPublicAddress, isPublicPage } from '../../base/network/public-addresses.ts'
import { createInternet, PUBLIC } from './sites.fixture.ts'

test('internet addresses are recognised by their form', () => {
  const isPublic = 'https://a.example/b?c http://100.63.0.1/ https://8.8.8.8/ http://localhost.example/ https://a.example./'.split(' ')
  const isNot = `http://192.168.1.10/ http://172.31.0.1/ http://100.64.0.1/ http://0x7f.1/ http://2130706433/ http://[2606:4700::1]/
    http://localhost:3000/ http://a.localhost./ http://printer.local/ http://router.home.arpa/ http://nas/
    https://ada:secret@a.example/ https://ada@a.example/ ftp://a.example/ file:///etc/passwd a.example`.split(/\s+/)
  expect([...isPublic, ...isNot].filter((page) => isPublicPage(page))).toEqual(isPublic)
})

test('addresses on the internet, in the local network and on this computer are distinguished', () => {
  const judge = (numbers: string[]) => numbers.map((number) => [isPublicAddress(number), isOtherComputer(number)])
  const all = (judged: boolean[], numbers: string[]) => expect(judge(numbers)).toEqual(numbers.map(() => judged))
  all([true, true], [PUBLIC, '2606:4700::1111', '64:ff9b::5db8:d822', '::ffff:93.184.216.34'])
  all([false, true], ['10.0.0.5', '192.168.1.1', '100.64.0.1', 'fd12::1', '64:ff9b::a00:5', '198.18.0.1', '224.0.0.1', '::ffff:10.0.0.5'])
  all(
    [false, false],
    ['127.0.0.1', '0.0.0.0', '::1', '::', '::ffff:127.0.0.1', '64:ff9b::7f00:1', '169.254.169.254', 'fe80::1', 'a.example'],
  )
})

const PAGE = {
  headers: { 'content-type': 'text/html; charset=windows-1252' },
  body: Buffer.from('<title>Caf\xe9 &amp;\n Bar</title>', 'latin1'),
}

test('a page’s title is requested with only its address, through redirects', async () => {
  const { asked, web } = await createInternet({
    answers: ({ pathname }, { headers }) => {
      expect(headers).toMatchObject({ accept: 'text/html', 'user-agent': 'Browser/1', 'x-addresses': PUBLIC })
      expect(headers).not.toHaveProperty('cookie')
      return pathname === '/menu' ? PAGE : { status: 302, headers: { location: '/menu', 'set-cookie': 'a=b' } }
    },
  })
  expect(await fetchPageTitle('http://cafe.example/', 'Browser/1', web)).toBe('Café & Bar')
  expect(asked).toEqual(['http://cafe.example/', 'http://cafe.example/menu'])
})

test('if only the page itself names its encoding, that is used', async () => {
  const body = Buffer.concat([
    Buffer.from('<meta charset=windows-1251><title>'),
    Buffer.from('cceef1eae2e0', 'hex'),
    Buffer.from('</title>'),
  ])
  const { web } = await createInternet({ answers: () => ({ headers: { 'content-type': 'text/html' }, body }) })
  expect(await fetchPageTitle('https://a.example/', 'Browser/1', web)).toBe('Москва')
})

test('a page without its own title has none', async () => {
  const pages: Record<string, ReturnType<Parameters<typeof createInternet>[0]['answers']>> = {
    '/loop': { status: 302, headers: { location: '/loop' } },
    '/picture': { headers: { 'content-type': 'image/png' }, body: '<title>No</title>' },
    '/gone': { ...PAGE, status: 404 },
    '/deep': { headers: { 'content-type': 'text/html' }, body: `${'<div>'.repeat(100_000)}<title>No</title>` },
    '/bare': { headers: { 'content-type': 'text/html' }, body: '<svg><title>Part</title></svg>' },
  }
  const { web } = await createInternet({ answers: ({ pathname }) => pages[pathname] })
  const titles = Object.keys(pages).map((page) => fetchPageTitle(`https://a.example${page}`, 'Browser/1', web))
  expect(await Promise.all(titles)).toEqual(titles.map(() => undefined))
})

test('nothing on this computer or its network is ever requested, whatever the name or redirect', async () => {
  let requests = 0
  const server = createServer((_, response) => {
    requests++
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Private</title>')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const names: Record<string, string[]> = { 'trap.example': ['127.0.0.1'], 'half.example': [PUBLIC, '127.0.0.1'], 'none.example': [] }
  const own: WebServices = { ...thisWeb, resolveHost: async (host) => names[host] ?? ['127.0.0.1'] }
  const icon = { accepts: () => true, maxBytes: 1000 }

  for (const host of ['trap.example', 'half.example', 'none.example', '127.0.0.1', 'localhost']) {
    expect(await fetchPageTitle(`http://${host}:${port}/`, 'Browser/1', own)).toBeUndefined()
    expect(await fetchIcon(`http://${host}:${port}/`, { ...icon, trustedHost: `${host}:${port}` }, own)).toBeUndefined()
  }
  const traps = [`http://trap.example:${port}/`, `http://127.0.0.1:${port}/`, `http://10.0.0.5/`, `http://localhost:${port}/`]
  for (const location of traps) {
    const { asked, web } = await createInternet({ names, answers: () => ({ status: 301, headers: { location } }) })
    expect(await fetchPageTitle('https://a.example/', 'Browser/1', web)).toBeUndefined()
    expect(await fetchIcon('https://a.example/i.png', icon, web)).toBeUndefined()
    expect(asked).toEqual(['https://a.example/', 'https://a.example/i.png'])
  }
  expect(requests).toBe(0)
  // The same server does answer requests to its number.
  const answer = await thisWeb.fetch(`http://trap.example:${port}/`, { addresses: ['127.0.0.1'], signal: AbortSignal.timeout(5000) })
  expect(await answer.text()).toContain('Private')
})

test('an icon is loaded encrypted from the internet, or from the opened site, even in the local network', async () => {
  const { web } = await createInternet({
    names: { 'wiki.example': ['10.0.0.5'] },
    answers: ({ pathname }) => ({
      headers: { 'content-type': pathname.endsWith('svg') ? 'image/svg+xml; a=b' : 'image/png' },
      body: 'icon',
    }),
  })
  const ask = async (url: string, more = {}) =>
    (await fetchIcon(url, { accepts: (type) => type !== SVG_TYPE, maxBytes: 4, ...more }, web))?.bytes.toString()
  expect(await ask('https://a.example/i.png')).toBe('icon')
  expect(await ask('https://a.example/i.svg')).toBeUndefined()
  expect(await ask('https://a.example/i.png', { maxBytes: 3 })).toBeUndefined()
  expect(await ask('http://a.example/i.png')).toBeUndefined()
  expect(await ask('http://a.example/i.png', { trustedHost: 'a.example' })).toBe('icon')
  expect(await ask('https://wiki.example/i.png')).toBeUndefined()
  expect(await ask('https://wiki.example/i.png', { trustedHost: 'wiki.example' })).toBe('icon')
  expect(await ask('https://wiki.example:8443/i.png', { trustedHost: 'wiki.example' })).toBeUndefined()
})
