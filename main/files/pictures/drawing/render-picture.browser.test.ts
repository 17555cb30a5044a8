/*
 * Draws real files in a real browser and checks the colours, sizes and markup that come out. All
 * tests share one temporary folder, one drawing room and one local server, which are set up before
 * the first test and taken down after the last. `draw` writes a file and renders it; `colorAt`
 * then reads single pixels, so a test can tell which content reached the picture. The server only
 * counts connections, which shows whether a drawn file tried to reach the network. The sheet tests
 * at the end call `documentOf` directly, without the browser.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import net, { type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { createDrawing, type DrawingRoom } from '@tesselwick/desktop/drawing/create-drawing.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { thisDisk } from '../../disk/disk.ts'
import { userDataViewRule } from '../../view-rule.ts'
import { documentOf } from './document-of.ts'
import { renderPicture, type PictureServices, type PictureTheme } from './render-picture.ts'
import { SHEET_COLORS } from './sheet.ts'

let folder: string
let room: DrawingRoom
let services: PictureServices
/** Every connection to this computer. */
const called: string[] = []
/**
 * Hangs up at once: the tests need to know only that somebody called.
 */
const server = net.createServer((socket) => {
  called.push('call')
  socket.destroy()
})

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'pictures-'))
  mkdirSync(path.join(folder, 'site/part'), { recursive: true })
  mkdirSync(path.join(folder, 'Downloads'))
  // Port 0 lets the system choose a free one. The wait matters, because `server.address()` has no
  // port to give until the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  room = createDrawing({ browserPath: locateBrowser(undefined), folder: path.join(folder, 'browser'), hosts: [], logger: silentLogger })
  services = {
    disk: thisDisk,
    // Asked at each drawing, so `services` holds no fixed reference to the room's current drawing.
    drawing: () => room.drawing,
    downloads: async () => [path.join(folder, 'Downloads')],
    viewRule: () => userDataViewRule({ home: folder, userDataDir: path.join(folder, 'data') }),
  }
})
afterAll(async () => {
  server.close()
  // The browser's own folder lies inside `folder`, so the room must stop before the folder is
  // removed.
  await room.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/**
 * The parent folder must exist already. A name used twice overwrites the earlier file.
 */
const put = (name: string, text: string) => {
  const file = path.join(folder, name)
  writeFileSync(file, text)
  return file
}
const draw = (name: string, text: string, theme: PictureTheme = 'light') => renderPicture(put(name, text), theme, services)

/** The colour at a position in a picture. Both coordinates go from 0 to 1. */
function colorAt(png: Uint8Array, x: number, y: number): string {
  // A PNG keeps its width at byte 16 and its height at byte 20, both big-endian as `DataView`
  // reads by default. The offset is passed along because the bytes may be a view into a larger
  // buffer.
  const view = new DataView(png.buffer, png.byteOffset)
  // At 0.5 and 0.5, a picture of 1024 by 512 gives `crop=1:1:512:256`. A coordinate of exactly 1
  // would lie just outside the picture.
  const crop = `crop=1:1:${Math.floor(view.getUint32(16) * x)}:${Math.floor(view.getUint32(20) * y)}`
  const args = ['-v', 'error', '-i', '-', '-vf', `${crop},format=rgb24`, '-f', 'rawvideo', '-']
  // One pixel comes back as three raw bytes, so the result has six hex digits and no `#`. Needs
  // `ffmpeg` on the path.
  return spawnSync('ffmpeg', args, { input: png }).stdout.toString('hex')
}
/**
 * Written into markup, hence the `#`. `GREEN` is compared with what `colorAt` returns and has
 * none.
 */
const RED = '#ff0000'
const GREEN = '00ff00'
const filled = (color: string) => `<body style="margin:0;height:100vh;background:${color}">`

test('a page can load files from its folder and below, but not from above, next to it or behind a link', async () => {
  // The style attribute is left open here; each frame adds its own `top` and closes it.
  const frame = 'style="position:absolute;border:0;left:0;width:100%;height:25%;'
  put('secret.html', filled(RED))
  put('site/part/inner.html', filled('#00ff00'))
  symlinkSync(path.join(folder, 'secret.html'), path.join(folder, 'site/link.html'))
  // In order: a file below the page, one above it, a link that leads out of the folder, and the
  // full address of the same secret.
  const sources = ['part/inner.html', '../secret.html', 'link.html', `file://${folder}/secret.html`]
  const frames = sources.map((source, at) => `<iframe ${frame}top:${at * 25}%" src="${source}"></iframe>`).join('')
  const { image, complete } = await draw('site/page.html', `<body style="background:#0000ff">${frames}`)
  expect(complete).toBe(true)
  // The four heights fall in the four frames, one per quarter. The blue page shows through where a
  // frame stayed empty; red would mean that the secret was drawn.
  expect([0.1, 0.35, 0.6, 0.85].map((y) => colorAt(image, 0.5, y))).toEqual([GREEN, '0000ff', '0000ff', '0000ff'])

  // Downloads holds unrelated files side by side, so there even a neighbour is refused.
  put('Downloads/other.html', filled(RED))
  const dropped = await draw('Downloads/page.html', `<body style="background:#0000ff"><iframe ${frame}top:0" src="other.html"></iframe>`)
  expect(colorAt(dropped.image, 0.5, 0.1)).toBe('0000ff')
})

test('drawing files from strangers ends in time without requests or secrets, and the next file still works', async () => {
  const { port } = server.address() as AddressInfo
  const here = `http://127.0.0.1:${port}`
  put('secret.svg', `<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"><rect width="10" height="10" fill="${RED}"/></svg>`)
  // Nothing ever writes to this pipe, so simply opening it to read would wait forever.
  spawnSync('mkfifo', [path.join(folder, 'pipe.html')])
  // The green shape comes first, and whatever the references and the script brought in would be
  // drawn over it or reach the server.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"><rect width="200" height="100" fill="#00ff00"/>
    <image href="secret.svg" width="200" height="100"/><image href="${here}/a.png" width="9" height="9"/>
    <style>@import url("${here}/a.css")</style><script>fetch("${here}/script")</script></svg>`
  // Two of these must fail, so `allSettled` is needed to see the results of the others.
  const [loop, picture, call, enormous, markdown, pipe] = await Promise.allSettled([
    draw('loop.html', '<script>for (;;);</script>'),
    draw('asks.svg', svg),
    draw(
      'call.html',
      `${filled('#00ff00')}<img src="${here}/x.png"><script>fetch('${here}/secret').then(() => location = '/red')</script>`,
    ),
    draw('enormous.html', filled('#00ff00') + '<p>And the choir sings on.</p>'.repeat(3_000_000)),
    draw(
      'calls.md',
      `# Notes\n\n![](${here}/a.png)\n\n<script>fetch('${here}')</script><meta http-equiv="refresh" content="0;url=${here}">`,
    ),
    renderPicture(path.join(folder, 'pipe.html'), 'light', services),
  ])
  expect([loop.status, pipe.status]).toEqual(['rejected', 'rejected'])
  if (picture.status === 'rejected' || call.status === 'rejected' || markdown.status === 'rejected') throw new Error('Not drawn')
  // The longer side becomes 1024: 200 by 100 is scaled by 5.12 to 1024 by 512.
  expect(picture.value).toMatchObject({ width: 1024, height: 512 })
  // `call.html` leaves for `/red` only if its request succeeds, so green also shows that the
  // request failed.
  expect([colorAt(picture.value.image, 0.5, 0.5), colorAt(call.value.image, 0.5, 0.5)]).toEqual([GREEN, GREEN])
  // The picture was either drawn or given up in time.
  expect(enormous.status === 'fulfilled' ? 'drawn' : String(enormous.reason)).toMatch(/drawn|took too long/)
  expect(called).toEqual([])
  // Shows that the endless script didn't leave the shared room unusable.
  expect((await draw('next.html', filled('#00ff00'))).complete).toBe(true)
})

test('every kind of file is drawn at the same height, in the theme', async () => {
  const paper = await Promise.all((['light', 'dark'] as const).map((theme) => draw(`${theme}.txt`, 'Leek soup', theme)))
  // Low on the sheet there is only paper. The first hex digit is enough to tell the light
  // background from the dark one.
  expect(paper.map(({ image }) => colorAt(image, 0.5, 0.9).slice(0, 1))).toEqual(['f', '1'])
  expect(paper[0]).toMatchObject({ width: 799, height: 1024, complete: true })
  const shapeless = await draw(
    'shapeless.svg',
    '<svg xmlns="http://www.w3.org/2000/svg"><rect width="100%" height="100%" fill="#00ff00"/></svg>',
  )
  // Without a size of its own the SVG is given a square, not the 300 by 150 that browsers assume.
  expect(shapeless).toMatchObject({ width: 1024, height: 1024 })
  expect(colorAt(shapeless.image, 0.9, 0.9)).toBe(GREEN)
  await expect(draw('film.mp4', '')).rejects.toThrow('is not a kind drawn here')
  // Just above the limit of 8 MiB, which is 8,388,608 bytes.
  await expect(draw('plan.svg', 'x'.repeat(9_000_000))).rejects.toThrow('is too large to draw here')
})

test('a missing picture leaves no mark in a text', async () => {
  const [named, blank] = await Promise.all([
    draw('named.md', '![](badge.png) <img src="https://badge.test/a">'),
    draw('blank.md', '&nbsp;'),
  ])
  // Compares the whole files byte by byte, so even a faint frame or icon for a missing picture
  // would fail.
  expect(Buffer.compare(named.image, blank.image)).toBe(0)
})

// Each row holds a title, a file name, the content and the markup expected. The first table is 38
// bytes of short lines and 17 rows of 1001 bytes, 17,055 in all. The head of 16,384 bytes
// therefore ends inside the last row, which makes the file count as cut.
test.each([
  [
    'a table without its cut last row, squared off, its numbers to the right',
    'a.csv',
    `sep=;\nTown;Seats\nGhent;400;new\nBruges\n${`;${'x'.repeat(999)}\n`.repeat(17)}`,
    ['<thead><tr><th>Town</th><th>Seats</th><th></th>', '<td>Ghent</td><td>400</td><td>new</td>', '<td>Bruges</td><td></td><td></td>'],
  ],
  ['numbers', 'b.tsv', 'Town\tSeats\nGhent\t400\nBruges\t\n', ['<th>Town</th><th class="num">Seats</th>', '<td class="num"></td>']],
  ['JSON that came on one line', 'a.json', '{"a":[1]}', ['<span class="line">  <span class="syntax-property">"a"</span>: [</span>']],
  ['what only calls itself JSON', 'b.json', '{a', ['{a']],
  [
    'front matter folded to its title',
    'a.md',
    '---\ntitle: "  "\nname: Plan\n---\n# Hi',
    ['<span class="title">Plan</span><span class="count">2 properties</span></div><h1>Hi</h1>'],
  ],
  ['front matter that is a list as code', 'b.md', '---\n- one\n---\nHi', ['<pre><code>- one</code></pre><p>Hi</p>']],
  ['nothing for empty front matter', 'c.md', '---\n---\nHi', ['<body class="markdown"><p>Hi</p>']],
  [
    'the numbers of a list',
    'd.md',
    '28. April\n5. Mai',
    ['<ol start="28" style="padding-inline-start:calc(0.85em + 2ch)">\n<li value="28">April</li>\n<li value="5">Mai</li>'],
  ],
  ['plain text as it is', 'a.txt', '<b>&', ['<body class="text">&lt;b&gt;&amp;</body>']],
] as const)('a sheet shows %s', async (_, name, text, parts) => {
  // The names are one letter, a dot and the extension, so `slice(2)` leaves the extension. The
  // cast only satisfies the types.
  const kind = ({ csv: 'table', tsv: 'table', json: 'code', md: 'markdown', txt: 'text' } as const)[name.slice(2) as 'csv']
  const html = await documentOf(put(name, text), kind, 'light', services)
  for (const part of parts) expect(html).toContain(part)
})

test('sheets have the windows’ colours', () => {
  const tokens = readFileSync(new URL('../../../../src/client/tokens.css', import.meta.url), 'utf8')
  // Relies on both blocks starting and ending at the beginning of a line, light before dark. If
  // they aren't found, `block` is undefined and the expectation fails instead of passing
  // unnoticed.
  const [, light, dark] = /\n\.light \{([\s\S]*?)\n\}[\s\S]*?\n\.dark \{([\s\S]*?)\n\}/.exec(tokens) ?? []
  for (const [theme, block] of Object.entries({ light, dark }))
    for (const [name, value] of Object.entries(SHEET_COLORS[theme as PictureTheme])) expect(block).toContain(`--${name}: ${value};`)
})
