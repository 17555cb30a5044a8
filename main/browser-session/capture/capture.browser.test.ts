import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { programOf } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { guestBinders } from '../../guests/guest-binders.ts'
import { guests } from '../../guests/registry.ts'
import { openGuestPage } from '../guest-security/guest-page.fixture.ts'
import { createPageCaptures } from './page-captures.ts'
import { openSiteCaptures } from './site-captures.ts'

/** The fake microphone beeps. Returns how loud the page hears it within a second, from 0 to 1. */
const PAGE = `<title>Call</title><script>
  async function loudness(stream) {
    const context = new AudioContext()
    const analyser = new AnalyserNode(context)
    context.createMediaStreamSource(stream).connect(analyser)
    const samples = new Float32Array(analyser.fftSize)
    let loudest = 0
    for (const end = performance.now() + 1500; performance.now() < end; await new Promise((next) => setTimeout(next, 10))) {
      analyser.getFloatTimeDomainData(samples)
      loudest = Math.max(loudest, ...samples)
    }
    await context.close()
    return loudest
  }
  const open = (asked, from = window) => from.navigator.mediaDevices.getUserMedia(asked)
</script>`

test('a call asks for permission, can be heard, paused and stopped, and the page cannot avoid any of this', async () => {
  let store: ReturnType<typeof openSiteCaptures>
  const captures = createPageCaptures({
    store: () => store,
    systemRefusal: async () => null,
    isWindowFocused: () => true,
    changed() {},
    logger: silentLogger,
  })
  const { guest, origin } = await openGuestPage(
    'tab',
    PAGE,
    (pages, home) => {
      store = openSiteCaptures(home.folder)
      captures.listenForPageCapture(pages)
      onTestFinished(guestBinders.from([(bound) => captures.watchGuest(bound)]).give())
    },
    (home) => programOf(home, 'with-devices', `exec "${locateBrowser(undefined)}" --use-fake-device-for-media-stream "$@"`),
  )
  async function run(expression: string) {
    const asked = { expression, awaitPromise: true, replMode: true, returnByValue: true, userGesture: true }
    const { exceptionDetails, result } = (await guest.command('Runtime.evaluate', asked)) as {
      result: { value: unknown }
      exceptionDetails?: { exception?: { description?: string } }
    }
    return exceptionDetails ? `threw ${exceptionDetails.exception?.description?.split('\n')[0]}` : result.value
  }
  await vi.waitFor(async () => expect(await run('document.title + document.readyState')).toBe('Callcomplete'))
  const shown = () => captures.list()[0]
  /** A click by the person. Input that the app sends to a page doesn't count. */
  const click = () => Object.assign(guests.get(guest.targetId)!, { userInputAt: Date.now() })
  const using = (audio: boolean, video = false) => vi.waitFor(() => expect(shown()?.using).toEqual({ audio, video }))

  expect(await run('await open({ audio: true })')).toContain('NotAllowedError')
  click()
  const opened = run('const call = await open({ audio: true }); call.getTracks().length')
  await vi.waitFor(() => expect(shown()?.ask).toEqual({ audio: true, video: false }))
  await captures.answerAsk('tab', 'visit')
  expect(await opened).toBe(1)
  await using(true)
  await guest.mute(false)
  expect(await run('await loudness(call)')).toBeGreaterThan(0.01)

  // A link's script runs in a new window before the app's, and gives the page the browser's own functions. They get it no camera, …
  const steal = `
    const link = document.body.appendChild(document.createElement('a'))
    Object.assign(link, { target: 'fresh', rel: 'opener' }).href =
      'javascript:void (opener.own = [navigator.mediaDevices.getUserMedia, MediaStreamTrack.prototype.clone])'
    link.click()
    const looks = []
    while (!globalThis.own) await new Promise((next) => setTimeout(next, 10))
    const look = () => looks.push(own[0].call(navigator.mediaDevices, { video: true }).then(() => 'seen', () => 'refused'))
    const timer = setInterval(look, 5)
    const heard = open({ audio: true })
    look()
    const hidden = own[1].call((await heard).getTracks()[0])
    clearInterval(timer)
    Array.from(new Set(await Promise.all(looks))).join()`
  expect(await run(steal)).toBe('refused')

  // The page believes that it is sending, and can't avoid being muted.
  captures.pauseCapture('tab', true)
  await vi.waitFor(async () => expect(await run('await loudness(call)')).toBe(0))
  const tricks = `
    const [track] = call.getTracks()
    const { contentWindow: fresh } = document.body.appendChild(document.createElement('iframe'))
    const copy = track.clone()
    const told = [track.enabled, copy.enabled]
    track.enabled = false
    told.push(track.enabled)
    Object.getOwnPropertyDescriptor(fresh.MediaStreamTrack.prototype, 'enabled').set.call(track, true)
    told.push(track.enabled, await loudness(call), await loudness(new MediaStream([copy])))
    told.join()`
  expect(await run(tricks)).toBe('true,true,false,true,0,0')
  // A window that the page opens begins before any script could run in it, so it has nothing for devices.
  const leaks = `
    const opens = [() => window.open('about:blank'), () => window.open('/next'), () => document.open('about:blank', 'third', 'popup')]
    const found = opens.map((from) => {
      const { MediaDevices, MediaStreamTrack } = from()
      return ['getUserMedia' in MediaDevices.prototype, 'clone' in MediaStreamTrack.prototype, 'enabled' in MediaStreamTrack.prototype]
    })
    found.flat().includes(true)`
  expect(await run(leaks)).toBe(false)
  captures.pauseCapture('tab', false)
  await vi.waitFor(async () => expect(await run('await loudness(call)')).toBeGreaterThan(0.01))

  // A copy continues when the first track ends, and so does the mark.
  await run('track.stop()')
  expect(shown()?.using.audio).toBe(true)
  await run(`let ended = 0; copy.onended = () => ended++`)
  captures.stopCapture('tab')
  await vi.waitFor(() => expect(shown()).toBeUndefined())
  expect(await run('[copy.readyState, ended].join()')).toBe('ended,1')
  // … and no copy that goes on listening.
  await vi.waitFor(async () => expect(await run('hidden.readyState')).toBe('ended'))

  // Asks for frames without an address too, and stops them.
  click()
  const inFrame = run('await open({ video: true }, fresh).then((stream) => (globalThis.seen = stream).getTracks().length)')
  await vi.waitFor(() => expect(shown()).toMatchObject({ ask: { audio: false, video: true }, origin }))
  await captures.answerAsk('tab', 'always')
  expect(await inFrame).toBe(1)
  expect(shown()).toMatchObject({ using: { video: true }, pausable: false, settings: { audio: 'ask', video: 'allow' } })
  captures.stopCapture('tab')
  expect(shown()).toMatchObject({ using: { video: true } })
  await vi.waitFor(() => expect(shown()).toBeUndefined())
  expect(await run(`seen.getTracks()[0].readyState`)).toBe('ended')

  // What it opens with those functions, if it gets anything, ends at once when it shows nothing of it, …
  const secretly = `
    const taken = []
    let opening = 0
    const take = () => {
      opening++
      own[0].call(navigator.mediaDevices, { video: true }).then((stream) => taken.push(stream.getTracks()[0]), () => {}).finally(() => opening--)
    }
    const taking = setInterval(take, 5)
    await open({ video: { deviceId: { exact: 'none' } } }).catch(() => clearInterval(taking))`
  await run(secretly)
  await vi.waitFor(async () => expect(await run('opening + taken.map((track) => track.readyState).join()')).toMatch(/^0(ended,?)*$/))
  // … but not what it is still opening while it stops something else.
  const twice = `
    const both = [open({ video: true }), open({ video: true })]
    const [early] = (await both[0]).getTracks()
    early.stop()
    const [later] = (await both[1]).getTracks()
    await new Promise((next) => setTimeout(next, 500))
    const state = later.readyState
    later.stop()
    state`
  expect(await run(twice)).toBe('live')

  // A site that is always allowed doesn't ask again. A copy that another frame made keeps the mark.
  await run(
    `const again = await open({ video: true }); const { contentWindow: other } = document.body.appendChild(document.createElement('iframe'))`,
  )
  await using(false, true)
  await run(`const [last] = again.getTracks(); const kept = other.MediaStreamTrack.prototype.clone.call(last); last.stop()`)
  await vi.waitFor(() => expect(shown()).toMatchObject({ using: { video: true }, pausable: false }))
})
