/*
 * Runs a real desktop with its browser and checks what passes between pages and the main process:
 * ports, synchronous requests, files, and answers from the private host. One desktop serves all
 * tests, and most of them also share a window, so handlers are registered through
 * `onTestFinished`, which calls the returned function to remove them when the test ends. Code for
 * the page is passed to `run` as text, so values from here must be written into it as literals.
 * The last tests check what the server and the page refuse.
 */
import { readFile, writeFile } from 'node:fs/promises'
import type { TcpSocketConnectOpts } from 'node:net'
import path from 'node:path'
import { connect, type ConnectionOptions } from 'node:tls'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { OwnWindow } from './chromium/app-window.ts'
import { createTestHome, heard, openWindow, startTestDesktop, type TestHome } from './testing/start-test-desktop.ts'
import type { Desktop } from './types/desktop.ts'
import type { AppWindow } from './types/windows.ts'

let home: TestHome
let desktop: Desktop
/** For the tests that neither reload nor close their window. */
let shared: AppWindow
beforeAll(async () => {
  home = await createTestHome()
  desktop = await startTestDesktop(home)
  shared = await desktop.windows.open({ bootValues: {} })
  await heard(shared, 'ready')
})
// The desktop stops first, because it was started on the folder that is then removed.
afterAll(async () => {
  await desktop.stop()
  await home.remove()
})

test('a page communicates over its port, which closes with a reload and with the window', async () => {
  const ends: string[] = []
  onTestFinished(
    desktop.bridge.onPort((window, port) => {
      port.addEventListener('message', ({ data }) => port.send(data as string))
      // Gets one entry for each port that closes, so the two calls of `echo` below must lead to
      // two entries.
      port.addEventListener('close', () => ends.push(window.id))
    }),
  )
  const window = await openWindow(desktop)
  // The message is five million characters long. The echo may arrive as text or as bytes, hence
  // the two ways of measuring it.
  const echo = `new Promise((resolve) => {
    const port = openPort()
    port.onopen = () => port.send('x'.repeat(5e6))
    port.onmessage = ({ data }) => resolve(data.byteLength ?? data.length)
  })`
  expect(await window.run(echo)).toBe(5e6)
  // Listening starts before the reload, so that the new page's message can't be missed.
  const ready = heard(window, 'ready')
  await window.reload()
  await vi.waitFor(() => expect(ends).toEqual([window.id]))
  await ready
  // The reload closed the first port. This opens another from the new page, for the window's
  // closing to end.
  await window.run(echo)
  await window.close()
  await vi.waitFor(() => expect(ends).toHaveLength(2))
})

test('a synchronous request blocks the page until the answer is there', async () => {
  const window = shared
  // Returning the asking window's id shows that the handler learns who asked, and the `ü` that
  // text beyond ASCII survives both ways.
  onTestFinished(desktop.bridge.answerSync('kept', async (value, asking) => ({ value, window: asking.id })))
  expect(await window.run(`askSync('kept', ['ü'])`)).toEqual({ value: ['ü'], window: window.id })
  // A name without a handler must throw in the page, since a blocked page would otherwise wait for
  // an answer that can't come.
  await expect(window.run(`askSync('unknown', 1)`)).rejects.toThrow('Nobody answers the ask "unknown"')
})

test('a file that the person adds has its path, but one that the page created has none', async () => {
  const file = path.join(home.folder, 'given file.txt')
  await writeFile(file, 'hello')
  const window = shared
  await window.run(`void (slot.innerHTML = '<input type="file" id="given">')`)
  // Does the same as the system's file dialog.
  const { session } = window as OwnWindow
  // `given` is the input element, which the page exposes as a global by its id. The protocol needs
  // the object's handle to set files on it.
  const { result } = await session.send('Runtime.evaluate', { expression: 'given' })
  await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId })
  expect(await window.run('pathOfFile(given.files[0])')).toBe(file)
  expect(await window.run(`pathOfFile(new File(['x'], 'a.txt')).then((path) => path ?? 'none')`)).toBe('none')
  // A drag can take such files out of the window.
  await window.handFiles(3, [file, path.dirname(file)])
  // Adding the files to a `DataTransfer` works only with real `File` objects, so the count of 2
  // shows that the page holds such objects, even for the folder.
  const carried = `(() => { const { items } = new DataTransfer(); for (const one of filesAtHand(3)) items.add(one); return items.length })()`
  expect(await window.run(`Promise.all(filesAtHand(3).map(pathOfFile))`)).toEqual([file, path.dirname(file)])
  // Files are kept under the number they were handed over with, so another number finds none.
  expect([await window.run(carried), await window.run('filesAtHand(2).length')]).toEqual([2, 0])
})

test('the private host sends parts, streams and pictures to the page', async () => {
  const content = Buffer.from(Array.from({ length: 100_000 }, (_, index) => index % 251))
  let done = 0
  onTestFinished(
    desktop.origin.handle('files', ({ path: wanted, query }) =>
      wanted === 'a ü/100%.bin'
        ? {
            size: content.length,
            read: async function* (start, end) {
              // `end` is exclusive, unlike in the header: `bytes=10-19` becomes 10 to 20, which is
              // 10 bytes.
              yield content.subarray(start, end)
            },
            done: () => (done += 1),
          }
        : { status: 404, body: `no ${wanted} ${query.get('as')}` },
    ),
  )
  const window = shared
  const address = desktop.origin.addressOf('files', 'a ü/100%.bin')
  const ask = (range?: string) =>
    window.run(`fetch(${JSON.stringify(address)}, { headers: ${JSON.stringify(range ? { range } : {})} }).then(async (answer) =>
      [answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength])`)
  expect(await ask()).toEqual([200, null, 100_000])
  expect(await ask('bytes=10-19')).toEqual([206, 'bytes 10-19/100000', 10])
  // A range without a start counts from the end: 100000 - 5 = 99995.
  expect(await ask('bytes=-5')).toEqual([206, 'bytes 99995-99999/100000', 5])
  // The last byte is 99999, so a range from 100000 can't be satisfied.
  expect(await ask('bytes=100000-')).toEqual([416, 'bytes */100000', 0])
  // `done` is called once for each of the four requests, including the refused range.
  expect(done).toBe(4)
  expect(
    await window.run(`fetch(${JSON.stringify(`${desktop.origin.addressOf('files', 'b')}?as=me`)}).then((answer) => answer.text())`),
  ).toBe('no b me')
})

test('a player gets a long recording in parts, and none of them keeps a connection open while it plays', async () => {
  const size = 60_000_044
  const header = Buffer.from('524946462487930357415645666d7420100000000100020044ac000010b10200040010006461746100879303', 'hex')
  const parts: number[] = []
  onTestFinished(
    desktop.origin.handle('media', () => ({
      size,
      headers: { 'content-type': 'audio/wav' },
      read: async function* (start, end) {
        parts.push(end - start)
        if (start === 0) yield header
        // A read from the start continues after the header just sent. The last chunk is cut so
        // that exactly `end - start` bytes are sent.
        for (let at = start || header.length; at < end; at += 65_536) yield Buffer.alloc(Math.min(65_536, end - at))
      },
    })),
  )
  const window = shared
  // At 16 times the speed, 20 seconds of sound take little more than one second to play.
  const played = `new Promise((resolve, reject) => {
    const player = Object.assign(new Audio(${JSON.stringify(desktop.origin.addressOf('media', 'recording'))}), { playbackRate: 16 })
    player.ontimeupdate = () => {
      if (player.currentTime <= 20) return
      player.pause()
      resolve(Math.round(player.duration))
    }
    player.onerror = () => reject(player.error)
    void player.play()
  })`
  expect(await window.run(played)).toBe(340)
  // 60 MB over 340 seconds is about 176 kB a second, so 20 seconds need some 3.5 MB. With parts
  // below 2 MB, the player must have asked more than once, and each answer could end while it
  // played.
  expect(Math.max(...parts)).toBeLessThan(2_000_000)
})

test('if the page cancels an answer, its sender is told', async () => {
  const gaveUp = Promise.withResolvers<void>()
  onTestFinished(
    desktop.origin.handle('live', ({ signal }) => {
      signal.addEventListener('abort', () => gaveUp.resolve())
      return {
        body: (async function* () {
          yield Buffer.from('begun')
          // Keeps the answer unfinished, so `begun` can reach the page only if chunks are passed
          // on as they come. Only the page's cancelling lets the generator go on.
          await gaveUp.promise
        })(),
      }
    }),
  )
  const window = shared
  const address = JSON.stringify(desktop.origin.addressOf('live', ''))
  const first = `(async () => {
    const reader = (await fetch(${address})).body.getReader()
    const { value } = await reader.read()
    await reader.cancel()
    return new TextDecoder().decode(value)
  })()`
  expect(await window.run(first)).toBe('begun')
  // Without the abort signal, this would wait until the test times out.
  await gaveUp.promise
})

test('another process gets nothing from the app’s server, not even its certificate, which would make every site genuine', async () => {
  // The server's port is read from the browser's command line, which Linux shows under `/proc`.
  const port = Number(/127\.0\.0\.1:(\d+)/.exec(await readFile(`/proc/${desktop.browser.pid}/cmdline`, 'utf8'))?.[1])
  type Given = ConnectionOptions & Partial<TcpSocketConnectOpts>
  const seen = (given: Given) =>
    new Promise((resolve) => {
      // Certificate checks are off so that a certificate, if one came, would be returned and fail
      // the test instead of ending as an error.
      const socket = connect({ port, host: '127.0.0.1', rejectUnauthorized: false, ...given }, () => resolve(socket.getPeerCertificate()))
      // Only the first outcome counts: a `close` after an error or a handshake changes nothing.
      socket.on('error', ({ message }) => resolve(message)).on('close', () => resolve('nothing'))
    })
  const tries: Given[] = ['shell.localhost', 'files.localhost', ''].map((servername) => ({ servername }))
  // Everybody can list the browser's connections, and open another one whose port has the same number.
  const listed = (await readFile('/proc/net/tcp', 'latin1')).matchAll(/ 0100007F:(\w+) 0100007F:(\w+) 01 /g)
  // Ports in this table are hexadecimal. Rows whose far end is the server's port give the
  // browser's own ports.
  const ports = [...listed].flatMap(([, from, to]) => (parseInt(to, 16) === port ? parseInt(from, 16) : []))
  // Without a port, the tries from a matching port would be skipped unnoticed.
  expect(ports).not.toEqual([])
  tries.push(...ports.map((localPort) => ({ localAddress: '127.0.0.2', localPort })))
  expect(await Promise.all(tries.map(seen))).toEqual(tries.map(() => expect.stringMatching(/^nothing$|disconnected before|ECONNRESET/)))
  // The app's own page still gets its answer, so the refusals above don't come from a server that
  // is down.
  expect(await shared.run(`fetch('/').then(({ status }) => status)`)).toBe(200)
})

test('foreign markup loses everything that could act, and keeps what the viewers draw', async () => {
  const window = shared
  // Each pair is the markup given and what remains of it; `undefined` means that it must come back
  // unchanged. A script goes with its text, while a link loses only its address.
  const cases = [
    ['<b onclick="x()">a</b>', '<b>a</b>'],
    ['<script>x()</script>a', 'a'],
    ['<a href="javascript:x()">a</a>', '<a>a</a>'],
    ['<iframe src="https://evil.example"></iframe>a', 'a'],
    ['<controlledframe src="https://evil.example"></controlledframe>a', 'a'],
    ['<meta http-equiv="refresh" content="0;url=https://evil.example">a', 'a'],
    ['<media-chrome style="color:red" onplay="x()">a</media-chrome>', '<media-chrome style="color:red">a</media-chrome>'],
    ['<math><semantics><mi>a</mi><annotation encoding="x">a</annotation></semantics></math>', undefined],
  ] as const
  for (const [given, left] of cases)
    expect(await window.run(`(slot.innerHTML = ${JSON.stringify(given)}, slot.innerHTML)`)).toBe(left ?? given)
})

test('scripts can only be loaded from the built files', async () => {
  const window = shared
  // A refusal shows up as an exception at the assignment or call itself, so nothing has to load
  // before the outcome is known.
  const outcome = (expression: string) => window.run(`(() => { try { ${expression}; return 'done' } catch { return 'refused' } })()`)
  const tries = {
    'a worker of the build': [`new Worker('/assets/worker.js')`, 'done'],
    'a worker from text': [`new Worker(URL.createObjectURL(new Blob(['1'])))`, 'refused'],
    'a script from elsewhere': [`document.createElement('script').src = 'https://evil.example/a.js'`, 'refused'],
    'a script outside the build': [`document.createElement('script').src = '/assets/../evil.js'`, 'refused'],
    'text as a script': [`document.createElement('script').text = 'x()'`, 'refused'],
    'another policy that passes everything': [`trustedTypes.createPolicy('evil', { createHTML: (text) => text })`, 'refused'],
  }
  // The name is part of the comparison, so that a failure tells which case it was.
  for (const [name, [expression, expected]] of Object.entries(tries)) expect([name, await outcome(expression)]).toEqual([name, expected])
})
