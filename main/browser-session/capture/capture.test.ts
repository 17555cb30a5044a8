/*
 * Plays the microphone and camera permission flow against an in-memory desktop. Every test calls
 * start for its own page and settings folder, then acts as the page through want and say, and as
 * the person through click and the captures methods. Results are read from the promised answers,
 * the first entry of list, the stored sites and the messages sent to the page. A question stays
 * pending until something settles it, so a test keeps that promise unawaited while it answers,
 * navigates or closes the tab.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { PermissionAnswer } from '@tesselwick/desktop/types/partitions.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PAGE_CAPTURE_CHANNEL, PAGE_CAPTURE_PAUSE_CHANNEL, PAGE_CAPTURE_STOP_CHANNEL } from '../../../page-editor/guest/capture.ts'
import type { CaptureKind, PageCapture } from '../../../src/shared/browser/captures.ts'
import { bindGuest } from '../../guests/bind-guest.ts'
import { guestBinders } from '../../guests/guest-binders.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { presses } from '../../guests/presses.ts'
import { isBusy } from '../../guests/life/sleep.ts'
import { createPageCaptures, type PageCaptureServices } from './page-captures.ts'
import { openSiteCaptures } from './site-captures.ts'
import { systemRefusal } from './system-refusal.ts'

/**
 * Has no path or trailing slash because it is also the key under which the site's settings are
 * stored.
 */
const CALL = 'https://call.test'
const none = { audio: false, video: false }
const mic = { audio: true, video: false }
const both = { audio: true, video: true }

async function start(services: Partial<PageCaptureServices> = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'captures-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const store = openSiteCaptures(folder)
  const desktop = createMemoryDesktop()
  const session = desktop.capabilities.partitions.open('pages')
  const captures = createPageCaptures({
    store: () => store,
    // Null means that the system denies nothing, so a grant depends on the site's settings and the
    // person alone.
    systemRefusal: async () => null,
    // Only reaches the log line of a request; the decision doesn't look at it.
    isWindowFocused: () => true,
    changed() {},
    logger: silentLogger,
    ...services,
  })
  // Creates the guest script that is taken from session.scripts below, so it has to run first.
  captures.listenForPageCapture(session)
  onTestFinished(guestBinders.from([(bound) => captures.watchGuest(bound)]).give())
  const guest = await desktop.capabilities.guests.claim(await desktop.windows.open({ bootValues: {} }), 'page')
  const entry = createEntry('tab')
  // A page that is off screen is refused instead of asked about, so no question would ever open
  // without this.
  entry.shown = true
  bindGuest(entry, guest, silentLogger)
  await guest.load(`${CALL}/room`)
  const [script] = session.scripts
  const frame = { id: 'frame', isMain: false }
  return {
    captures,
    entry,
    guest,
    store,
    // A negative number puts the press in the future, which makes it later than one noted just
    // before.
    click: (secondsAgo = 0) => guest.tell('input', { kind: 'press', at: Date.now() - secondsAgo * 1000 }),
    /** The page, or a frame in it, asks for devices. */
    want: (kinds: CaptureKind[], { address = `${CALL}/room`, inFrame = false } = {}): Promise<PermissionAnswer | undefined> =>
      session.permissionFor({ guest, address, kinds, frame: inFrame ? frame : { id: guest.targetId, isMain: true } }),
    // The kinds are separated by commas, and an empty string reports that nothing is captured any
    // more. Without a frame the report counts as the page's own.
    say: (kinds: string, inFrame = false) => script.say(guest, [PAGE_CAPTURE_CHANNEL, kinds], inFrame ? frame : undefined),
    sent: () => script.sent.map(({ value }) => value),
    reloads: () => guest.done.filter(({ with: given }) => (given as { method?: string }).method === 'Page.reload').length,
    // Undefined means that list left the page out: no capture, question, refusal, block or system
    // denial to show.
    shown: (): Partial<PageCapture> | undefined => captures.list()[0],
  }
}

test('permission for a frame of another site can be removed in the page that contains it', async () => {
  const { captures, click, shown, store, want } = await start()
  click()
  const wanted = want(['video'], { address: 'https://meet.test/in', inFrame: true })
  // answerAsk does nothing while no question is open, so answering too early would leave the
  // request pending forever.
  await vi.waitFor(() => expect(shown()?.ask).toEqual({ audio: false, video: true }))
  await captures.answerAsk('tab', 'always')
  await wanted
  expect(shown()).toMatchObject({ origin: CALL, site: 'meet.test', settings: { audio: 'ask', video: 'allow' } })
  // The last answer was for the frame, so the change goes to meet.test and not to the page's own
  // site. 'ask' is stored as the absence of a setting.
  captures.setSiteCapture('tab', 'video', 'ask')
  expect([store.get('sites')['https://meet.test'].video, shown()?.settings]).toEqual([undefined, { audio: 'ask', video: 'ask' }])
})

test('a page that was just used asks the person once for everything that it wants, and the answer is kept', async () => {
  const { captures, click, guest, shown, store, want } = await start()
  click()
  // Both requests come from the same site, so the second joins the open question: the kinds become
  // audio and video, and one answer settles both.
  const wanted = [want(['audio']), want(['video'], { inFrame: true })]
  await vi.waitFor(() => expect(shown()).toMatchObject({ targetId: 'tab', origin: CALL, site: 'call.test', ask: both, using: none }))
  await captures.answerAsk('tab', 'visit', { audio: 'Desk microphone' })
  expect(await Promise.all(wanted)).toEqual(Array(2).fill({ devices: { audio: 'Desk microphone' } }))
  // An answer for the visit stores only the picked device. The permission itself lives in the
  // tab's state.
  expect(store.get('sites')).toEqual({ [CALL]: { audioDevice: 'Desk microphone' } })
  // It isn't known what a frame does with its camera.
  expect(shown()).toMatchObject({ ask: null, pausable: false, using: { audio: false, video: true } })

  // The visit lasts until the tab shows another site.
  await guest.load(`${CALL}/next`)
  expect(shown()).toBeUndefined()
  // Loading a page of the same site resets the state but keeps the grant, so no question is
  // needed.
  expect(await want(['audio'])).toBeTruthy()
  await guest.load('https://other.test/')
  await guest.load(`${CALL}/room`)
  // Ten seconds are 10,000 ms, past the limit of 5000 ms, so the page is refused without a
  // question.
  click(10)
  expect(await want(['audio'])).toBe(false)
  expect(shown()).toMatchObject({ refused: mic, blocked: null })
})

test('a question closes with its page, when another site asks, and when the person closes it', async () => {
  const { captures, click, entry, guest, shown, store, want } = await start()
  click()
  const first = want(['audio'])
  const second = want(['video'], { address: 'https://ads.test/', inFrame: true })
  // A tab holds one question at a time. The request from ads.test replaces that of call.test,
  // which is answered with a no.
  expect(await first).toBe(false)
  expect(shown()).toMatchObject({ ask: { audio: false, video: true }, origin: CALL, site: 'ads.test' })
  // Dismissing stores nothing, not even the device that was picked along with it.
  await captures.answerAsk('tab', 'dismiss', { video: 'Desk camera' })
  expect([await second, shown(), store.get('sites')]).toEqual([false, undefined, {}])

  const third = want(['audio'])
  // Even a reload within the same site closes the question, because the document that asked is
  // gone.
  await guest.load(`${CALL}/room`)
  expect([await third, shown()]).toEqual([false, undefined])

  const fourth = want(['audio', 'video'])
  await vi.waitFor(() => expect(shown()).toBeDefined())
  // A refusal is stored for both kinds, but the picked microphone is dropped.
  await captures.answerAsk('tab', 'never', { audio: 'Desk microphone' })
  expect(await fourth).toBe(false)
  expect(store.get('sites')).toEqual({ [CALL]: { audio: 'block', video: 'block' } })
  expect(shown()).toMatchObject({ blocked: both, settings: { audio: 'block', video: 'block' } })
  captures.setSiteCapture('tab', 'audio', 'ask')
  expect(store.get('sites')).toEqual({ [CALL]: { video: 'block' } })
  const last = want(['audio'])
  // Closing the tab has to settle the open question, or the page's promise would never resolve.
  entry.disposers.forEach((dispose) => dispose())
  expect([await last, await want(['audio'])]).toEqual([false, false])
})

test('a site that may always listen may not do so for an agent, and the tab is marked', async () => {
  const { click, shown, store, want } = await start()
  // Presses are kept outside of start and every test uses the id 'tab', so the agent's press would
  // otherwise carry over into later tests.
  onTestFinished(() => presses.forget('tab'))
  store.set('sites', { [CALL]: { audio: 'allow' } })
  expect(await want(['audio'])).toBeTruthy()
  presses.note('tab', { by: 'agent', at: Date.now() })
  // The agent check comes before both the stored 'allow' and the earlier grant, so neither helps
  // here.
  expect(await want(['audio'])).toBe(false)
  expect(shown()).toMatchObject({ refused: { ...mic, isAgents: true } })
  // One second ahead, so that the person's press is the later one even if both fall in the same
  // millisecond.
  click(-1)
  expect(await want(['audio'])).toBeTruthy()
})

test('a page that was not just used is refused silently, and reloads once the person allows it', async () => {
  const { captures, click, reloads, shown, want } = await start()
  expect(await want(['audio'])).toBe(false)
  expect(shown()).toMatchObject({ refused: mic })
  captures.allowCapture('tab')
  // The reload is what makes the page ask again. The refusal is cleared at the same time, which
  // leaves nothing to show.
  expect([reloads(), shown()]).toEqual([1, undefined])
  expect(await want(['audio'])).toBeTruthy()
  // Permission for the microphone doesn't include the camera.
  expect(await want(['audio', 'video'])).toBe(false)
  captures.allowCapture('tab')
  expect([await want(['video']), await want(['audio'])]).toEqual([{ devices: {} }, { devices: {} }])

  // If a frame of another site was refused, the page doesn't get access either.
  click()
  captures.setSiteCapture('tab', 'audio', 'block')
  // A block setting is recorded as blocked and not as refused, so allowCapture finds nothing to
  // allow and the count of reloads stays at 2.
  expect(await want(['audio'])).toBe(false)
  captures.allowCapture('tab')
  expect(reloads()).toBe(2)
  expect(await want(['audio'], { address: 'about:blank' })).toBe(false)
})

test('a page that captures is marked, stays awake, and can be paused and stopped', async () => {
  const { captures, entry, reloads, say, sent, shown, want } = await start()
  // A page's own report of a capture is ignored until its site has been granted something in this
  // tab.
  say('audio')
  expect(shown()).toBeUndefined()
  captures.setSiteCapture('tab', 'audio', 'allow')
  // Has to be awaited, because the grant is only recorded after the system has been asked.
  await want(['audio'])
  say('audio')
  expect([shown(), isBusy(entry)]).toMatchObject([{ using: mic, pausable: true }, true])
  captures.pauseCapture('tab', true)
  expect([shown()?.paused, sent()]).toEqual([true, [[PAGE_CAPTURE_PAUSE_CHANNEL, true]]])
  captures.stopCapture('tab')
  expect(sent().at(-1)).toEqual([PAGE_CAPTURE_STOP_CHANNEL])
  say('')
  expect([shown(), reloads(), isBusy(entry)]).toEqual([undefined, 0, false])

  // Only a frame itself knows when it has stopped. One that hangs may still be listening.
  await want(['audio'], { inFrame: true })
  // Has no effect and sends no message while a frame holds devices.
  captures.pauseCapture('tab', true)
  expect(shown()).toMatchObject({ using: mic, paused: false, pausable: false })
  captures.stopCapture('tab')
  expect(shown()).toMatchObject({ using: mic, unstoppable: false })
  // The mark is set by a timer 1000 ms after the stop, so the wait needs a longer limit than that.
  await vi.waitFor(() => expect(shown()).toMatchObject({ using: mic, unstoppable: true }), 2000)
  say('', true)
  // The three messages are one pause and two stops.
  expect([shown(), reloads(), sent().length]).toEqual([undefined, 0, 3])
  // The page used the microphone without permission.
  say('audio', true)
  expect(shown()).toMatchObject({ using: mic, pausable: false })
})

test('devices that the system denies the app are named, and a page that has moved on gets nothing', async () => {
  const asked = Promise.withResolvers<PageCapture['system']>()
  const refusal = vi.fn<PageCaptureServices['systemRefusal']>(async () => 'camera')
  const { captures, guest, shown, want } = await start({ systemRefusal: refusal })
  captures.setSiteCapture('tab', 'audio', 'allow')
  captures.setSiteCapture('tab', 'video', 'allow')
  // Both settings allow the request, but the system's denial of one device refuses all of it.
  expect([await want(['audio', 'video']), shown()]).toMatchObject([false, { system: 'camera', using: none }])
  refusal.mockReturnValueOnce(asked.promise)
  const late = want(['audio'])
  // Loading a document raises the visit number while the system is still being asked. The yes that
  // follows belongs to an older visit and is turned into a no.
  await guest.load('https://other.test/')
  asked.resolve(null)
  expect([await late, shown()]).toEqual([false, undefined])
  // A failed system query counts as a refusal, so the page still gets an answer.
  refusal.mockRejectedValueOnce(new Error('no answer'))
  await guest.load(`${CALL}/room`)
  expect(await want(['audio'])).toBe(false)

  // The first answer is the current status, and a request moves on to the next: 'not-determined'
  // becomes 'granted'.
  const device = (...answers: string[]) => ({ status: () => answers[0], request: async () => void answers.shift() })
  const devices = { microphone: device('not-determined', 'granted'), camera: device('denied') }
  const on = (platform: NodeJS.Platform, isFake = false) => systemRefusal(['audio', 'video'], { devices, isFake, platform })
  expect([await on('linux'), await on('darwin', true), await on('darwin')]).toEqual([null, null, 'camera'])
  // Shows that the undecided microphone was requested, although the camera was denied anyway.
  expect(devices.microphone.status()).toBe('granted')
})

test.each([
  ['cut off', `{ "sites": { "${CALL}": { "video": "allow", "audio": "block" }, "https://b.test": { "audio": "al`, { audio: 'block' }],
  ['of another build', `{ "sites": { "${CALL}": { "audio": "deny", "video": "allow" } } }`, { audio: 'block', video: 'allow' }],
  ['with a broken entry', `{ "sites": { "${CALL}": 5 } }`, { audio: 'block', video: 'block' }],
])('a file %s keeps the person’s refusals', async (_name, text, site) => {
  const { store } = await start()
  writeFileSync(store.file, text)
  // A refusal survives the damage, while an 'allow' is kept only if the file is complete: the cut
  // off file loses the one for video. An unknown value such as "deny" or a broken entry is read as
  // a block.
  expect(store.get('sites')).toEqual({ [CALL]: site })
  // Saving another site rewrites the damaged file, and must carry the recovered refusals along.
  store.set('sites', { ...store.get('sites'), 'https://c.test': { audio: 'allow' } })
  expect(JSON.parse(readFileSync(store.file, 'utf8'))).toEqual({ sites: { [CALL]: site, 'https://c.test': { audio: 'allow' } } })
})
