import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestFrame, Partition, PermissionAnswer, RunningGuestScript } from '@tesselwick/desktop/types/partitions.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import {
  captureScript,
  PAGE_CAPTURE_CHANNEL,
  PAGE_CAPTURE_PAUSE_CHANNEL,
  PAGE_CAPTURE_STOP_CHANNEL,
  type CaptureMessage,
} from '../../../page-editor/guest/capture.ts'
import {
  CAPTURE_KINDS,
  type CaptureAnswer,
  type CaptureDevices,
  type CaptureKind,
  type CaptureKinds,
  type CaptureSetting,
  type PageCapture,
} from '../../../src/shared/browser/captures.ts'
import { publisher } from '../../base/publisher.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import { isAgentsPage } from '../../guests/last-user.ts'
import { presses } from '../../guests/presses.ts'
import { guests } from '../../guests/registry.ts'
import {
  createCaptureState,
  either,
  capturesAnything,
  kindsOf,
  captureOriginOf,
  usingOf,
  withFrames,
  type FrameKinds,
  type PageCaptureState,
} from './capture-state.ts'
import { mediaDecision } from './media-decision.ts'
import type { SiteCapture, SiteCaptureStore } from './site-captures.ts'

export type PageCaptureServices = {
  store: () => SiteCaptureStore
  /** The device that the operating system denies the app, if any. The system may ask the person first. */
  systemRefusal: (types: Iterable<CaptureKind>) => Promise<PageCapture['system']>
  isWindowFocused: (guest: Guest) => boolean
  /** Called when the result of `list` has changed. */
  changed: () => void
  logger: Logger
}

/** What a page or frame asks for, and the address that asks. */
type MediaRequest = { securityOrigin: string; mediaTypes?: readonly CaptureKind[]; frame: GuestFrame }
export type PageCaptures = ReturnType<typeof createPageCaptures>

const DEVICE_FIELDS = { audio: 'audioDevice', video: 'videoDevice' } as const
/** A frame that isn't busy answers sooner. */
const STOPPED_WITHIN_MS = 1000
const ReportSchema = z.tuple([z.literal(PAGE_CAPTURE_CHANNEL), z.string()])

/** Tracks which pages use the microphone and camera and who may use them, and takes them away again. */
export function createPageCaptures({ changed, isWindowFocused, logger, store, systemRefusal }: PageCaptureServices) {
  const states = new Map<string, PageCaptureState>()
  let script: RunningGuestScript | undefined
  let partition: Partition | undefined

  function stateOf(guest: Guest): PageCaptureState {
    const state = states.get(guest.targetId) ?? createCaptureState()
    states.set(guest.targetId, state)
    return state
  }
  /** A page that is capturing is neither put to sleep nor reloaded. */
  function tell() {
    for (const { contents, entry } of guests.records()) entry.usesDevices = isCapturing(contents)
    changed()
  }
  /** The page's site, or that of a frame if the last answer was for one. */
  const siteAbout = (guest: Guest, state?: PageCaptureState) => state?.about || captureOriginOf(guest.state().address)
  const isCapturing = (guest: Guest): boolean => {
    const state = states.get(guest.targetId)
    return state !== undefined && capturesAnything(usingOf(state))
  }
  const known = (targetId: string) => {
    const guest = guests.contentsOf(targetId)
    const state = guest && states.get(guest.targetId)
    return state && { guest, state }
  }

  const siteOf = (origin: string): SiteCapture | undefined => (origin ? store().get('sites')[origin] : undefined)
  const settingOf = (origin: string, kind: CaptureKind): CaptureSetting => siteOf(origin)?.[kind] ?? 'ask'
  const changeSite = (origin: string, change: SiteCapture) => {
    const { sites } = store().all()
    store().set('sites', { ...sites, [origin]: { ...sites[origin], ...change } })
  }
  const devicesOf = (origin: string): CaptureDevices => {
    const { audioDevice, videoDevice } = siteOf(origin) ?? {}
    return { ...(audioDevice !== undefined && { audio: audioDevice }), ...(videoDevice !== undefined && { video: videoDevice }) }
  }

  function settleAsk(state: PageCaptureState, answer: PermissionAnswer) {
    const { answers = [] } = state.ask ?? {}
    state.ask = null
    for (const each of answers) each(answer)
  }
  /** Sends a yes together with the devices that the person picked for the site, which the page then opens. */
  function sendDevices(answers: readonly ((answer: PermissionAnswer) => void)[], origin: string) {
    for (const answer of answers) answer({ devices: devicesOf(origin) })
  }

  /** Adds to what the site was already granted in this tab. */
  function letHave(state: PageCaptureState, origin: string, kinds: CaptureKinds) {
    state.grantedKinds = state.granted === origin ? either(state.grantedKinds, kinds) : kinds
    state.granted = origin
  }

  type Granted = { origin: string; types: ReadonlySet<CaptureKind>; frames: FrameKinds }
  async function grant(guest: Guest, { frames, origin, types }: Granted, answers: ((answer: PermissionAnswer) => void)[]) {
    const state = stateOf(guest)
    const { visit } = state
    const refuse = () => answers.forEach((answer) => answer(false))
    let system: PageCapture['system']
    try {
      system = await systemRefusal(types)
    } catch (error) {
      logger.error(`the system could not be asked for a device guest=${guest.targetId}`, error)
      return refuse()
    }
    logger.info(`media system=${system ?? 'allowed'} guest=${guest.targetId}`)
    if (states.get(guest.targetId) !== state || state.visit !== visit) return refuse()
    state.system = system
    if (system === null) {
      letHave(state, origin, kindsOf(types))
      Object.assign(state, { about: origin, refused: null, blocked: null, frames: withFrames(state.frames, frames) })
      sendDevices(answers, origin)
      // The page may have opened something else than what it shows, with functions that it has taken from the browser.
      setImmediate(endLeftOvers, guest, state, kindsOf(types))
    } else refuse()
    tell()
  }

  /** Calls `answer` exactly once, possibly only after the person has answered. */
  function handleMediaRequest(guest: Guest, request: MediaRequest, answer: (answer: PermissionAnswer) => void): void {
    const { frame, mediaTypes = [], securityOrigin } = request
    const origin = captureOriginOf(securityOrigin)
    const types = new Set(mediaTypes)
    const frames = new Map(frame.isMain ? [] : [[frame.id, kindsOf(types)]])
    const record = guests.get(guest.targetId)
    if (!record) return answer(false)
    const state = stateOf(guest)
    const settings = mediaTypes.map((kind) => settingOf(origin, kind))
    const grantedBefore =
      origin !== '' && state.granted === origin && mediaTypes.every((kind, at) => state.grantedKinds[kind] || settings[at] === 'allow')
    const shown = record.entry.shown
    const inputAgoMs = record.userInputAt === undefined ? undefined : Date.now() - record.userInputAt
    const isAgents = isAgentsPage(record.entry.targetId)
    const decision = origin && types.size ? mediaDecision({ grantedBefore, inputAgoMs, isAgents, settings, shown }) : 'refuse'
    const facts = {
      guest: guest.targetId,
      types: mediaTypes.join('+') || 'none',
      origin: origin.replace(/^(file:).*/, '$1') || 'none',
      grantedBefore,
      isAgents,
      settings: settings.join('+'),
      shown,
      windowFocused: isWindowFocused(guest),
      inputAgoMs: inputAgoMs ?? 'never',
    }
    logger.info(['media', decision, ...Object.entries(facts).map(([name, value]) => `${name}=${value}`)].join(' '))

    if (decision === 'allow') return void grant(guest, { origin, types, frames }, [answer])
    if (decision === 'ask') {
      const before = state.ask?.origin === origin ? state.ask : null
      if (!before) settleAsk(state, false)
      state.ask = {
        origin,
        types: types.union(before?.types ?? new Set()),
        frames: before ? withFrames(before.frames, frames) : frames,
        answers: [...(before?.answers ?? []), answer],
      }
      return tell()
    }
    if (origin) {
      state.about = origin
      if (decision === 'blocked') state.blocked = kindsOf(types)
      else state.refused = { ...kindsOf(types), origin, isAgents }
      if (isAgents) publisher.publish('browser.devices-refused', { targetId: record.entry.targetId })
      tell()
    }
    answer(false)
  }

  /**
   * Has the browser end what a page has stopped capturing, or should have. The page only says so itself, and may hold copies that the script
   * in it doesn't know. The browser does that for whole sites, so other tabs of the site keep theirs until they end as well. What the page is
   * only opening yet is in use by the time it is asked.
   */
  function endLeftOvers(guest: Guest, state: PageCaptureState, before: CaptureKinds, now = () => usingOf(state)) {
    const sites = new Set([state.granted, state.about, captureOriginOf(guest.state().address)].filter(Boolean))
    const isUsedElsewhere = (kind: CaptureKind) =>
      states
        .entries()
        .some(([id, other]) => id !== guest.targetId && usingOf(other)[kind] && (sites.has(other.granted) || sites.has(other.about)))
    const isEnded = (kind: CaptureKind) => before[kind] && !now()[kind] && !isUsedElsewhere(kind)
    if (CAPTURE_KINDS.some(isEnded))
      partition
        ?.endCaptures(Array.from(sites), () => CAPTURE_KINDS.filter(isEnded))
        .catch((error: unknown) => logger.error('captures could not be ended', error))
  }

  const sendToPage = (guest: Guest, ...message: CaptureMessage) => script?.send(guest, message)
  const reload = (guest: Guest) => void guest.command('Page.reload').catch(() => {}) // The page is closed or has crashed, so it captures nothing.

  function hearReport({ frame, guest, value }: { frame: GuestFrame; guest: Guest; value: unknown }) {
    const report = ReportSchema.safeParse(value).data
    if (!report || !guests.get(guest.targetId)) return
    const using = kindsOf(CAPTURE_KINDS.filter((kind) => report[1].split(',').includes(kind)))
    const state = stateOf(guest)
    const before = usingOf(state)
    if (!frame.isMain) {
      // A frame's devices were either granted to it or passed on by the page around it.
      const others = Array.from(state.frames).filter(([id]) => id !== frame.id)
      state.frames = new Map(capturesAnything(using) ? [...others, [frame.id, using]] : others)
      endLeftOvers(guest, state, before)
      return tell()
    }
    if (capturesAnything(using) && captureOriginOf(guest.state().address) !== state.granted) return
    if (using.audio === state.using.audio && using.video === state.using.video) return
    state.using = using
    endLeftOvers(guest, state, before)
    if (!capturesAnything(usingOf(state))) state.paused = false
    logger.info(`media using guest=${guest.targetId} audio=${using.audio} video=${using.video}`)
    tell()
  }

  return {
    handleMediaRequest,
    isCapturing,
    /** Has the pages of a session ask here for devices, and report what they capture. */
    listenForPageCapture(session: Partition): void {
      partition = session
      script = session.guestScript({ source: captureScript(`t${randomBytes(12).toString('hex')}`), world: 'page' })
      script.onMessage(hearReport)
      session.onPermission(({ address, frame, guest, kinds }) => {
        const mediaTypes = CAPTURE_KINDS.filter((kind) => kinds.includes(kind))
        if (!mediaTypes.length) return undefined
        return new Promise((answer) => handleMediaRequest(guest, { securityOrigin: address, mediaTypes, frame }, answer))
      })
    },
    watchGuest({ entry, guest }: BoundGuest): void {
      guest.on('document', ({ address, parent }) => {
        const state = parent === undefined && states.get(guest.targetId)
        if (!state) return
        settleAsk(state, false)
        endLeftOvers(guest, state, usingOf(state), () => kindsOf([]))
        const { granted, grantedKinds, visit } = state
        const isSameSite = captureOriginOf(address) === granted
        Object.assign(state, { ...createCaptureState(), ...(isSameSite && { granted, grantedKinds }), visit: visit + 1 })
        tell()
      })
      entry.disposers.add(() => {
        const state = states.get(guest.targetId)
        if (!state) return
        states.delete(guest.targetId)
        settleAsk(state, false)
        endLeftOvers(guest, state, usingOf(state), () => kindsOf([]))
        tell()
      })
    },

    /** The pages that a window has something to show about. */
    list: (): PageCapture[] =>
      guests.records().flatMap(({ contents, entry }) => {
        const state = states.get(contents.targetId)
        if (!state) return []
        const { ask, blocked, frames, isUnstoppable, paused, refused, system } = state
        const using = usingOf(state)
        if (!capturesAnything(using) && !ask && !refused && !blocked && !system) return []
        const { address } = contents.state()
        // If a frame from another site asks, the answer is stored for that site.
        const about = ask?.origin ?? siteAbout(contents, state)
        return {
          targetId: entry.targetId,
          origin: captureOriginOf(address),
          site: URL.parse(about)?.host ?? '',
          using,
          paused,
          pausable: !frames.size,
          unstoppable: isUnstoppable && capturesAnything(using),
          ask: ask && kindsOf(ask.types),
          refused: refused && { audio: refused.audio, video: refused.video, isAgents: refused.isAgents },
          blocked,
          system,
          settings: { audio: settingOf(about, 'audio'), video: settingOf(about, 'video') },
          devices: devicesOf(about),
        }
      }),

    /** Sets whether the site shown in the list is always allowed, always refused, or asked about. */
    setSiteCapture(targetId: string, kind: CaptureKind, setting: CaptureSetting): void {
      const guest = guests.contentsOf(targetId)
      const origin = guest ? siteAbout(guest, states.get(guest.targetId)) : ''
      if (!guest || !origin) return
      changeSite(origin, { [kind]: setting === 'ask' ? undefined : setting })
      const state = stateOf(guest)
      // A capture in progress continues until it is stopped.
      if (setting === 'block' && state.granted === origin) state.granted = ''
      tell()
    },
    async answerAsk(targetId: string, answer: CaptureAnswer, devices: CaptureDevices = {}): Promise<void> {
      const { guest, state } = known(targetId) ?? {}
      if (!guest || !state?.ask) return
      const { answers, frames, origin, types } = state.ask
      logger.info(`media answer=${answer} guest=${guest.targetId}`)
      try {
        if (answer !== 'dismiss') {
          const change: SiteCapture = {}
          for (const kind of types) {
            if (answer !== 'visit') change[kind] = answer === 'always' ? 'allow' : 'block'
            if (answer !== 'never' && devices[kind] !== undefined) change[DEVICE_FIELDS[kind]] = devices[kind]
          }
          changeSite(origin, change)
        }
      } finally {
        // The page gets its answer even if the setting couldn't be saved.
        if (answer === 'dismiss' || answer === 'never') {
          if (answer === 'never') Object.assign(state, { about: origin, blocked: kindsOf(types) })
          settleAsk(state, false)
          tell()
        } else {
          state.ask = null
          tell()
          await grant(guest, { frames, origin, types }, answers)
        }
      }
    },
    /** Stops what the page captures. The page has to ask again, unless its site is always allowed. */
    stopCapture(targetId: string): void {
      const { guest, state } = known(targetId) ?? {}
      if (!guest || !state) return
      endLeftOvers(guest, state, usingOf(state), () => kindsOf([]))
      state.granted = ''
      state.paused = false
      state.isUnstoppable = false
      logger.info(`media stopped guest=${guest.targetId}`)
      sendToPage(guest, PAGE_CAPTURE_STOP_CHANNEL)
      tell()
      // Only the reports of the page's frames clear the mark: a frame that hangs may still be listening.
      const { visit } = state
      setTimeout(() => {
        if (state.visit !== visit || !isCapturing(guest)) return
        state.isUnstoppable = true
        logger.info(`media still in use guest=${guest.targetId}`)
        tell()
      }, STOPPED_WITHIN_MS).unref()
    },
    /** Gives the page silence and a black picture, without its noticing, until it is resumed. */
    pauseCapture(targetId: string, paused: boolean): void {
      const { guest, state } = known(targetId) ?? {}
      if (!guest || !state || (paused && state.frames.size)) return
      state.paused = paused
      sendToPage(guest, PAGE_CAPTURE_PAUSE_CHANNEL, paused)
      logger.info(`media paused=${paused} guest=${guest.targetId}`)
      tell()
    },
    /** Allows a page what it was refused because the person hadn't clicked in it. The page is reloaded and asks again. */
    allowCapture(targetId: string): void {
      const { guest, state } = known(targetId) ?? {}
      const origin = guest ? captureOriginOf(guest.state().address) : ''
      if (!guest || !origin || state?.refused?.origin !== origin) return
      letHave(state, origin, kindsOf(CAPTURE_KINDS.filter((kind) => state.refused?.[kind])))
      presses.note(targetId, { by: 'person', at: Date.now(), isOpening: true })
      state.refused = null
      tell()
      logger.info(`media allowed from the omnibar guest=${guest.targetId}`)
      reload(guest)
    },
  }
}
