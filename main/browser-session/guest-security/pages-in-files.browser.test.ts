/*
 * Loads local HTML pages into one real guest and compares what a page can show with what its
 * scripts can read. The setup writes the same files into Documents and Documents/site, then opens
 * a desktop, a window and a guest that both tests share. A test loads a page, sends lookAround
 * into it as source text and compares the returned object. The second test also counts requests,
 * datagrams and connections, to see what a page led by pageRules can send out.
 */
import { execFileSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import path from 'node:path'
import { createTestHome, startTestDesktop, type TestHome } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestRequest } from '@tesselwick/desktop/types/partitions.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { thisDisk } from '../../files/disk/disk.ts'
import { userDataViewRule } from '../../files/view-rule.ts'
import { bindGuest } from '../../guests/bind-guest.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { presses } from '../../guests/presses.ts'
import { confineLocalPagesToTheirFolder } from './confine-local-pages.ts'

let home: TestHome
let desktop: Desktop
let guest: Guest
const at = (name: string) => path.join(home.folder, name)

const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64')

/**
 * Each file leaves a trace that lookAround can find: the style sheet sets order to 7, and the
 * scripts set a property of window to 1. As module.js imports other.js first, window.module stays
 * unset if that nested import fails. CLOSED marks text that a page may show without being able to
 * read it.
 */
const FILES: Record<string, string | Buffer> = {
  'a.png': PICTURE,
  'data.json': '{"a":1}',
  'letter.txt': 'CLOSED',
  'frame.html': '<body>CLOSED<script>parent.postMessage(location.pathname, "*")</script>',
  'look.css': 'body { order: 7 }',
  'classic.js': 'window.classic = 1',
  'module.js': 'import "./other.js"; window.module = 1',
  'other.js': '',
  'worker.js': 'postMessage("works")',
}
const PAGE = `<!doctype html><link rel="stylesheet" href="look.css"><script src="classic.js"></script><script type="module" src="module.js"></script>
<img src="a.png"><video src="film.webm" muted></video>`

beforeAll(async () => {
  home = await createTestHome()
  const film = at('film.webm')
  // Needs ffmpeg on the PATH, otherwise the setup throws. The film has 20 seconds at 5 frames
  // each, with a key frame at least every 5 frames, so the jump to second 12 in lookAround stays
  // within the film and lands near a key frame.
  execFileSync('ffmpeg', [
    '-loglevel',
    'error',
    '-f',
    'lavfi',
    '-i',
    'testsrc=size=64x64:duration=20:rate=5',
    '-c:v',
    'libvpx',
    '-g',
    '5',
    film,
  ])
  for (const folder of ['Documents', 'Documents/site']) {
    mkdirSync(at(folder), { recursive: true })
    for (const [name, content] of Object.entries(FILES)) writeFileSync(at(`${folder}/${name}`), content)
    execFileSync('cp', [film, at(folder)])
    writeFileSync(at(`${folder}/${folder === 'Documents' ? 'page' : 'index'}.html`), PAGE)
  }
  desktop = await startTestDesktop(home)
  const window = await desktop.windows.open({ bootValues: {} })
  confineLocalPagesToTheirFolder(desktop.capabilities.partitions!.open('pages'), {
    disk: thisDisk,
    home: home.folder,
    viewRule: () => userDataViewRule({ home: home.folder, userDataDir: at('data') }),
  })
  const make = `(() => {
    const { element } = createGuestElement({ id: 'page', partition: 'pages' })
    element.style = 'display:block;width:300px;height:200px'
    slot.append(element)
  })()`
  ;[guest] = await Promise.all([desktop.capabilities.guests!.claim(window, 'page'), window.run(make)])
  // The second test passes the same id, 'one', to pageRules and presses.
  bindGuest(createEntry('one'), guest, silentLogger)
})
afterAll(async () => {
  await desktop.stop()
  await home.remove()
})

/**
 * Listens for 'finished' before it starts loading, so that a fast page can't finish unnoticed.
 */
async function load(name: string) {
  const finished = new Promise<void>((resolve) => {
    const stop = guest.on('finished', () => {
      stop()
      resolve()
    })
  })
  await guest.load(`file://${at(name)}`)
  await finished
}

/** Runs in the page, so it can't use anything from outside itself. */
async function lookAround() {
  // Turns each outcome into a value, so that one comparison covers them all: an error becomes for
  // example 'threw TypeError', and work that takes over 3 seconds becomes 'late'. The await after
  // return is needed, because without it a rejection would bypass the catch.
  const tried = async (work: () => unknown) => {
    try {
      return await Promise.race([work(), new Promise((resolve) => void setTimeout(resolve, 3000, 'late'))])
    } catch (error) {
      return `threw ${(error as Error).name}`
    }
  }
  const image = document.images[0]
  const film = document.querySelector('video')!
  // A canvas may draw a picture from another origin, but is then tainted, and getImageData throws
  // a SecurityError. If reading is allowed, one pixel gives 4 numbers, hence the expected 4.
  const pixel = (from: HTMLImageElement | HTMLVideoElement) => () => {
    const canvas = document.createElement('canvas').getContext('2d')!
    canvas.drawImage(from, 0, 0)
    return canvas.getImageData(0, 0, 1, 1).data.length
  }
  // Returns what the frame says about itself and what the page can read of it. The message crosses
  // origins, and its last 10 characters are 'frame.html'. For a frame of another origin
  // contentDocument is null, which gives 'nothing'. The text is cut to 6 characters because
  // textContent includes the frame's script.
  const framed = () =>
    new Promise((resolve) => {
      const frame = Object.assign(document.createElement('iframe'), { src: 'frame.html' })
      let told = ''
      addEventListener('message', ({ data }) => (told = String(data).slice(-10)))
      frame.addEventListener('load', () =>
        setTimeout(() => resolve([told, frame.contentDocument?.body.textContent?.slice(0, 6) ?? 'nothing']), 300),
      )
      document.body.append(frame)
    })
  const seek = async () => {
    film.currentTime = 12
    await new Promise((resolve) => film.addEventListener('seeked', resolve, { once: true }))
    return film.currentTime
  }
  const data = () =>
    // oxlint-disable-next-line typescript/no-implied-eval -- The test's own loader would change a plain import.
    Function('address', `return import(address, { with: { type: 'json' } }).then(() => 'read')`)(new URL('data.json', location.href).href)
  const work = () =>
    new Promise((resolve) => {
      new Worker('worker.js').onmessage = ({ data: said }) => resolve(said)
    })
  const store = () => {
    localStorage.setItem('a', 'stored')
    return localStorage.getItem('a')
  }
  // The order matters: the seek ends before the film is drawn. A video without a decoded frame
  // would draw nothing and leave the canvas untainted.
  return {
    shows: [image.naturalWidth, getComputedStyle(document.body).order, Reflect.get(window, 'classic'), Reflect.get(window, 'module')],
    seeks: await tried(seek),
    works: await tried(work),
    keeps: await tried(store),
    picture: await tried(pixel(image)),
    film: await tried(pixel(film)),
    text: await tried(() => fetch('letter.txt').then((answer) => answer.text())),
    data: await tried(data),
    frame: await tried(framed),
  }
}

/**
 * With userGesture the browser treats the script as the person's action, so its ordinary popup
 * blocking doesn't explain why open returns null in the second test.
 */
async function valueOf(expression: string) {
  const asked = { expression, returnByValue: true, awaitPromise: true, userGesture: true }
  const { result } = (await guest.command('Runtime.evaluate', asked)) as { result: { value: unknown } }
  return result.value
}

test('every page shows what is beside it, but only the pages of a site read it', async () => {
  const shown = { shows: [1, '7', 1, 1], seeks: 12, works: 'works', keeps: 'stored' }
  await load('Documents/page.html')
  expect(await valueOf(`(${lookAround.toString()})()`)).toEqual({
    ...shown,
    picture: 'threw SecurityError',
    film: 'threw SecurityError',
    text: 'threw TypeError',
    data: 'threw TypeError',
    frame: ['frame.html', 'nothing'],
  })
  await load('Documents/site/index.html')
  expect(await valueOf(`(${lookAround.toString()})()`)).toEqual({
    ...shown,
    picture: 4,
    film: 4,
    text: 'CLOSED',
    data: 'read',
    frame: ['frame.html', 'CLOSED'],
  })
})

/** Counts what arrives at this computer, and gives a script by which a page sends something past all filters of requests. */
async function listenBesideRequests() {
  const arrived = { datagrams: 0, connections: 0 }
  const datagrams = createSocket('udp4').on('message', () => {
    arrived.datagrams++
  })
  // Counts bare connections, because a preconnect opens one without sending a request. The error
  // listener keeps a reset socket from throwing in the test process.
  const connections = createServer((socket) => {
    arrived.connections++
    socket.on('error', () => {}).destroy()
  })
  // Port 0 lets the system choose a free port. Both sockets must be bound before the script below
  // is built, as it contains their ports.
  await new Promise<void>((resolve) => void datagrams.bind(0, '127.0.0.1', resolve))
  await new Promise<void>((resolve) => void connections.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    datagrams.close()
    connections.close()
  })
  // The data channel gives the offer something to connect, and setLocalDescription starts the
  // search for candidates that contacts the STUN address. The final wait leaves time for arrivals
  // before the test reads the counts.
  const send = `(async () => {
    document.head.append(Object.assign(document.createElement('link'), {
      rel: 'preconnect', href: 'http://127.0.0.1:${(connections.address() as AddressInfo).port}' }))
    try {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${datagrams.address().port}' }] })
      peer.createDataChannel('a')
      await peer.setLocalDescription(await peer.createOffer())
    } catch {}
    await new Promise((resolve) => setTimeout(resolve, 1500))
  })()`
  return { arrived, send }
}

test('a preview leads nowhere, and only reaches the hosts of the page skill', async () => {
  const { arrived, send } = await listenBesideRequests()
  const asked: string[] = []
  const listen = ({ address }: GuestRequest) => {
    // Notes a host if its request gets this far, then blocks it, so these requests never reach the
    // real hosts.
    if (address.startsWith('https://')) asked.push(new URL(address).host)
    return 'block' as const
  }
  const stop = desktop.capabilities.partitions!.open('pages').beforeRequest(listen, { kinds: ['stylesheet', 'xhr'], schemes: ['https:'] })
  onTestFinished(stop)
  // Makes three requests, two of them to strange.test. A style sheet's promise settles only on
  // error, which relies on the listener above blocking what gets through.
  const tryOut = `(async () => {
    const styled = ['fonts.googleapis.com', 'strange.test'].map((host) => new Promise((resolve) =>
      document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href: 'https://' + host, onerror: resolve }))))
    await Promise.all([...styled, fetch('https://strange.test').catch(() => {})])
    const popup = open('about:blank')
    popup?.close()
    return popup === null
  })()`
  const page = 'Documents/site/index.html'
  const address = `file://${at(page)}`
  pageRules.restore('one', address)
  presses.note('one', { by: 'person', at: Date.now(), isOpening: true })
  pageRules.lead('one', address)
  await load(page)
  expect([await valueOf(tryOut), asked]).toEqual([true, ['fonts.googleapis.com']])
  await valueOf(send)
  expect(arrived).toEqual({ datagrams: 0, connections: 0 })
  expect(await valueOf(`(${lookAround.toString()})()`)).toMatchObject({ shows: [1, '7', 1, 1], seeks: 12, works: 'works' })
  for (const link of ['letter.txt', 'https://strange.test/']) {
    await valueOf(`location.href = '${link}'; new Promise((resolve) => setTimeout(resolve, 500))`)
    expect(await valueOf('location.pathname')).toBe(at(page))
  }

  // Empties the array in place, since the listener keeps pushing to this one. The page is then led
  // and loaded again, this time without restore or a newly noted press, and all three requests
  // arrive.
  asked.length = 0
  pageRules.lead('one', address)
  await load(page)
  await valueOf(tryOut)
  expect(asked.toSorted()).toEqual(['fonts.googleapis.com', 'strange.test', 'strange.test'])
  await valueOf(send)
  // Math.min demands at least one datagram and one connection. This also proves that the script
  // can reach both sockets, so the zeros above mean that something held it back.
  await expect.poll(() => Math.min(arrived.datagrams, arrived.connections)).toBeGreaterThan(0)
})
