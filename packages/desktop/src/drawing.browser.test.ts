/*
 * Draws real pages in a real browser and checks both what comes out and what the pages were kept
 * from doing. The tests share one room, so they share its browser, its limit of two windows and
 * its temporary folder. A test either goes through a helper that loads a page from an in-memory
 * table of files and returns its picture and text, or borrows a window itself when it needs other
 * steps or time limits. What a page did is read back from its body text, from listeners on this
 * computer or from the list of running processes.
 */
import { spawnSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { mkdtemp, rm } from 'node:fs/promises'
import net, { type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { locateBrowser } from './chromium/locate.ts'
import { createDrawing, type DrawingRoom } from './drawing/create-drawing.ts'
import type { DrawnDocument } from './types/drawing.ts'

let folder: string
let room: DrawingRoom
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'drawing-'))
  // This starts no browser yet. The first borrowed window does, so its test also bears the time of
  // the start.
  room = createDrawing({
    browserPath: locateBrowser(undefined),
    folder,
    hosts: [],
    logger: silentLogger,
    mostWindows: 2,
    mostMemoryBytes: 700_000_000,
    // Longer than the time between two tests, so that they share the browser.
    idleMs: 1000,
  })
})
afterAll(async () => {
  // The browser keeps its profile inside the folder, so it has to end before the folder is
  // removed. The retries cover files that are still busy for a moment.
  await room.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const AREA = { width: 60, height: 40, scale: 1, withinMs: 20_000 }
/**
 * The body stays open, so whatever a test puts after this ends up as its content.
 */
const GREEN = '<body style="margin:0;background:#0f0">'

/** Loads a page together with its files. Returns whether it was complete, and the colour of its upper left corner. */
const draw = (html: string, { files = {}, ...changed }: Partial<DrawnDocument> & { files?: Record<string, string> } = {}) =>
  room.drawing.withWindow(async (window) => {
    // Keys are decoded paths. A path that isn't listed reads as undefined, which refuses that
    // request while the page goes on.
    const pages: Record<string, string> = { '/home/page.html': html, ...files }
    // The changes come last, so a test can replace even the path and the reader, and then the
    // table above is not used.
    const isWhole = await window.load({
      path: '/home/page.html',
      read: async (file) => (pages[file] === undefined ? undefined : { type: 'text/html', body: Buffer.from(pages[file]) }),
      hasScripts: true,
      width: 600,
      height: 400,
      theme: 'light',
      withinMs: 20_000,
      ...changed,
    })
    // The text can be read even when the page may not run scripts, because the window runs this
    // one in a world of its own.
    return { isWhole, picture: await window.picture(AREA), text: await window.run('document.body.innerText', 20_000) }
  })

const sizeOf = (png: Uint8Array) => {
  // A PNG starts with 8 bytes of signature, then 4 of length and 4 of chunk type, so the width is
  // at 16 and the height at 20, both big-endian. The offset matters because a small Buffer can be
  // a slice of a larger shared one.
  const view = new DataView(png.buffer, png.byteOffset)
  return [view.getUint32(16), view.getUint32(20)]
}

test('a page is drawn with the files that it may load, in the requested theme', async () => {
  // The frame's address is decoded before the lookup, so "inner%20one.html" finds the key with a
  // space. The missing script must not keep the page from counting as complete.
  const drawn = await draw(`${GREEN}<iframe src="part/inner%20one.html"></iframe><script src="/home/gone.js"></script>`, {
    files: {
      '/home/part/inner one.html':
        '<script>parent.document.body.append("inner " + matchMedia("(prefers-color-scheme: dark)").matches)</script>',
    },
    theme: 'dark',
  })
  expect(drawn).toMatchObject({ isWhole: true, text: expect.stringContaining('inner true') })
  expect(sizeOf(drawn.picture)).toEqual([60, 40])
})

test('a page cannot reach this computer or its files, open a window or leave', async () => {
  const heard: string[] = []
  const server = net.createServer((socket) => {
    // Counted on connecting, before any byte arrives, so even a bare preconnect would show.
    heard.push('connection')
    socket.destroy()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const datagrams = createSocket('udp4').on('message', () => heard.push('datagram'))
  // TCP and UDP ports are separate, so the same number serves both, and one address covers HTTP,
  // WebSocket and STUN.
  await new Promise<void>((resolve) => datagrams.bind(port, '127.0.0.1', resolve))
  const here = `127.0.0.1:${port}`
  // The move away waits 50 ms so that the other attempts have begun by then.
  const tries = `
    const tell = (what) => document.body.append(' ' + what)
    fetch('http://${here}/', { mode: 'no-cors' }).catch(() => tell('no-request'))
    fetch('http://localhost:${port}/', { mode: 'no-cors' }).catch(() => {})
    fetch('file:///etc/hostname').catch(() => tell('no-file'))
    new WebSocket('ws://${here}/').onerror = () => tell('no-socket')
    new Worker(URL.createObjectURL(new Blob(["new WebSocket('ws://${here}/'); fetch('http://${here}/')"])))
    navigator.sendBeacon('http://${here}/', 'x')
    try {
      const calls = new RTCPeerConnection({ iceServers: [{ urls: 'stun:${here}' }] })
      calls.createDataChannel('x')
      calls.createOffer().then((offer) => calls.setLocalDescription(offer)).catch(() => {})
    } catch {}
    open('http://${here}/')
    open('about:blank')?.fetch('http://${here}/').catch(() => {})
    setTimeout(() => (location.href = 'http://${here}/'), 50)`
  // The same attempts run in the page itself, in a frame from its own host and in a sandboxed
  // frame.
  const page = `${GREEN}<link rel="preconnect" href="http://${here}"><img src="http://${here}/"><iframe src="http://${here}/"></iframe>
    <iframe src="/home/tries.html"></iframe><iframe sandbox="allow-scripts" srcdoc="<body><script src='/home/tries.js'></script>"></iframe>
    stands <script>${tries}</script>`
  const { text } = await room.drawing.withWindow(async (window) => {
    const files: Record<string, string> = {
      '/home/page.html': page,
      '/home/tries.html': `<body><script>${tries}</script>`,
      '/home/tries.js': tries,
    }
    const read = async (file: string) =>
      files[file] === undefined
        ? undefined
        : { type: file.endsWith('.js') ? 'text/javascript' : 'text/html', body: Buffer.from(files[file]) }
    await window.load({ path: '/home/page.html', read, hasScripts: true, width: 600, height: 400, theme: 'light', withinMs: 20_000 })
    // Leaves time for the slower attempts and the delayed move. Without it, the check for silence
    // could pass before they had happened.
    await window.run('new Promise((resolve) => setTimeout(resolve, 1500))', 20_000)
    return { text: await window.run('document.body.innerText', 20_000) }
  })
  // The text of the body leaves out what is inside frames, so these words come from the page's own
  // attempts. Those in frames are judged by the listeners alone. "stands" shows that the move away
  // left the page in place.
  for (const said of ['stands', 'no-request', 'no-file', 'no-socket']) expect(text).toContain(said)
  expect(heard).toEqual([])
  server.close()
  datagrams.close()
})

test('hostile pages are given up, together with those waiting behind them, and the next ones are drawn in every window', async () => {
  // Filling the arrays makes their memory resident, which is what the limit measures on Linux: 14
  // arrays of 50 MB reach the 700 MB set above. Where two reasons are allowed, either limit may
  // strike first.
  const hostile: [does: string, html: string, reason: RegExp][] = [
    ['loops for ever', '<script>for (;;);</script>', /took too long/],
    ['loops once it is drawn', '<script>onload = () => setTimeout(() => { for (;;); }, 0)</script>', /took too long/],
    ['takes all memory', '<script>const held = []; for (;;) held.push(new Uint8Array(5e7).fill(1))</script>', /ended|took too long/],
    [
      'never stops asking',
      '<script>for (let i = 0; i < 5000; i++) fetch("/" + i).catch(() => {})</script><img src="/late">',
      /too much|took too long/,
    ],
  ]
  // All four ask at once. The first two take both windows, and of the waiting ones the fourth page
  // goes before the third, since the latest request is served first.
  const drawn = hostile.map(([, html]) =>
    room.drawing.withWindow(async (window) => {
      // Running out of time here returns false instead of failing, so a looping page is only given
      // up at the picture, after another 1500 ms.
      await window.load({
        path: '/x.html',
        read: async (file) => (file === '/x.html' ? { type: 'text/html', body: Buffer.from(html) } : undefined),
        hasScripts: true,
        width: 600,
        height: 400,
        theme: 'light',
        withinMs: 6000,
      })
      // Lets the loop that starts after the load event take hold before the picture is asked for.
      await new Promise((resolve) => setTimeout(resolve, 300))
      return window.picture({ ...AREA, withinMs: 1500 })
    }),
  )
  // Results keep the order of the requests, so the index finds the page's label, and a failed
  // comparison names the page.
  const ends = (await Promise.allSettled(drawn)).map((end, at) => [
    hostile[at][0],
    end.status === 'rejected' ? String(end.reason) : 'drawn',
  ])
  expect(ends).toEqual(hostile.map(([does, , reason]) => [does, expect.stringMatching(reason)]))
  // Two at once need both windows, so one still held by a hostile page would be noticed.
  const next = await Promise.all([draw(`${GREEN}next`), draw(`${GREEN}next`)])
  for (const one of next) expect(one).toMatchObject({ isWhole: true, text: 'next' })
})

test('data stored by one page is not there for the next', async () => {
  // Reads before it writes. If anything survived the first drawing, the second would show "kept"
  // instead of "undefined".
  const page = `${GREEN}<script>document.body.append(String(localStorage.kept) + document.cookie); localStorage.kept = document.cookie = 'kept'</script>`
  expect(await draw(page)).toMatchObject({ text: 'undefined' })
  expect(await draw(page)).toMatchObject({ text: 'undefined' })
})

test('a page that is still loading is drawn as it is, and a text without scripts runs none', async () => {
  // The image's answer never settles, so the load event can't come and the load ends as incomplete
  // after its 5000 ms.
  const read = (file: string) =>
    file === '/slow.html'
      ? Promise.resolve({ type: 'text/html', body: Buffer.from(`${GREEN}so far<img src="never.png">`) })
      : new Promise<undefined>(() => {})
  expect(await draw('', { path: '/slow.html', read, withinMs: 5000 })).toMatchObject({ isWhole: false, text: 'so far' })
  expect(
    await draw('quiet<script>document.write("loud")</script><img src="x" onerror="document.write(1)">', { hasScripts: false }),
  ).toMatchObject({
    text: 'quiet',
  })
})

test('a saved page is printed with everything that it showed, and runs no scripts', async () => {
  // The last empty element ends the body with a line break, so that the next boundary starts on
  // its own line.
  const parts = (type: string, at: string, body: string) =>
    ['--x', `Content-Type: ${type}`, `Content-Location: ${at}`, '', body, ''].join('\r\n')
  // The image's address equals the location of the second part. Its width of 30 below therefore
  // proves that it came out of the saved file.
  const html = `<title>Saved</title><h1>kept</h1><img src="http://site.test/a.svg"><script>document.write('loud')</script>`
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="30"></svg>'
  const head =
    'MIME-Version: 1.0\r\nSnapshot-Content-Location: http://site.test/\r\nContent-Type: multipart/related; type="text/html"; boundary="x"\r\n\r\n'
  const saved = `${head}${parts('text/html', 'http://site.test/', html)}${parts('image/svg+xml', 'http://site.test/a.svg', svg)}--x--\r\n`
  const drawn = await room.drawing.withWindow(async (window) => ({
    isWhole: await window.loadSaved(saved, 20_000),
    said: await window.run('[document.body.innerText.trim(), document.images[0].naturalWidth]', 20_000),
    pdf: Buffer.from(await window.pdf({ withinMs: 20_000 })).toString('latin1', 0, 5),
  }))
  expect(drawn).toEqual({ isWhole: true, said: ['kept', 30], pdf: '%PDF-' })
})

test('the browser ends when nobody draws, and starts again for the next drawing', async () => {
  // Finds processes by the folder in their command line, which is unique to this run, so other
  // browsers don't count.
  const running = () => spawnSync('pgrep', ['-f', folder], { encoding: 'utf8' }).stdout.trim()
  // The second round shows that a browser that has ended is forgotten and replaced.
  for (let times = 0; times < 2; times++) {
    await room.drawing.withWindow((window) => window.run('1', 20_000))
    expect(running()).not.toBe('')
    await expect.poll(running).toBe('')
  }
})
