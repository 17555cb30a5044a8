import type { MicrophoneAccess } from '../../../../../../main/platform/dictation/microphone.ts'
import type { Transcript } from '../../../../../../main/platform/dictation/transcribe.ts'
import { currentOs } from '../../../../../shared/os-conventions.ts'
import type { DictationCue } from './cues.ts'
import { openLiveStream, type LiveService, type LiveStream, type LiveView } from './live-stream.ts'
import { MicrophoneError, resolveMicrophone, type ChosenMicrophone } from './microphone.ts'
import { describeDictationProblem, type DictationProblem } from './problems.ts'
import type { MicCapture } from './recorder.ts'

type DictationPhase =
  | { kind: 'idle' }
  /** `asking`: the system asks the person whether the app may use the microphone. */
  | { kind: 'starting'; asking: boolean }
  | { kind: 'recording' }
  /** `live`: only the last words of the live stream are missing. */
  | { kind: 'transcribing'; live: boolean }

export type DictationView = {
  phase: DictationPhase
  live?: LiveView
  /** The microphone's audio, while it records. */
  stream?: MediaStream
}

/** While this is true, a form with a dictated field must not submit. */
export const isDictating = ({ kind }: DictationPhase) => kind !== 'idle'

/**
 * Receives the words, and returns whether it had a place for them. They replace those in `instead`, which it received before, if these are
 * still there unchanged.
 */
type Deliver = (words: string, instead?: string) => boolean
/** Remembers what is in the field now. The returned function tells whether it is still the same. */
export type Remember = () => () => boolean
type Recorder = Pick<MicCapture, 'cancel' | 'elapsedMs' | 'onChunk' | 'onEnded' | 'stop' | 'stream'>

export type DictationServices = {
  access: { status: () => Promise<MicrophoneAccess>; request: () => Promise<MicrophoneAccess> }
  cue: (cue: DictationCue) => void
  devices: () => Promise<readonly Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>[]>
  /** Makes the app ask before it quits or the window closes, until the returned function is called. */
  hold: () => () => void
  live: LiveService
  open: (deviceId?: string) => Promise<Recorder>
  notices: {
    dismiss: () => void
    missing: (microphone: ChosenMicrophone) => void
    show: (problem: DictationProblem) => void
    /** Stays until the returned function is called, whatever other notices are shown. */
    keep: (problem: DictationProblem, choices: { discard: () => void; retry: () => void }) => () => void
  }
  transcribe: (audio: Blob) => Promise<Transcript>
}

/** Where the words go, and what to do once they are there. */
type Landing = { deliver: Deliver; remember?: Remember; onLanded?: () => void }
export type DictationStart = Pick<Landing, 'deliver' | 'remember'> & {
  /** The microphone to record from. Defaults to the system's. */
  microphone?: ChosenMicrophone
  /** Starts and stops without a sound. */
  isSilent?: boolean
}
type Take = Landing & {
  isSilent: boolean
  /** Set once the person has pressed Stop or Cancel. */
  isEnded: boolean
  capture?: Recorder
  live?: LiveStream
  release?: () => void
  ticker?: ReturnType<typeof setInterval>
}
type Recording = Landing & {
  audio: Blob
  /** The words that were heard live. */
  heard: string
  /** Set once transcribing has failed: whether the field is still as it was then, with the words that were heard live. */
  isAsLeft?: () => boolean
}

const IDLE = { kind: 'idle' } as const
const MIN_RECORDING_MS = 500
/** The service accepts longer recordings, but nobody wants to lose that much at once. */
const DICTATION_MAX_MS = 10 * 60_000
const TICK_MS = 250

/**
 * Manages the dictation of one surface. Only one recording at a time is in progress, from the press of the microphone until its words have
 * arrived.
 */
export function createDictation(services: DictationServices) {
  const { access, cue, notices } = services
  const listeners = new Set<() => void>()
  let view: DictationView = { phase: IDLE }
  let current: Take | undefined
  /** Where the words being transcribed will go. */
  let landing: Landing | undefined

  const publish = (change: Partial<DictationView>) => {
    view = { ...view, ...change }
    for (const listener of listeners) listener()
  }
  const rest = () => publish({ phase: IDLE, live: undefined, stream: undefined })

  async function start({ deliver, isSilent = false, microphone, remember }: DictationStart): Promise<void> {
    if (isDictating(view.phase) || current) return
    const take: Take = { deliver, isEnded: false, isSilent, ...(remember && { remember }) }
    current = take
    const status = await access.status().catch(() => undefined)
    if (take.isEnded) return
    const isAsked = status === 'not-determined'
    if (isAsked) publish({ phase: { kind: 'starting', asking: true } })
    const answer = isAsked ? await access.request().catch(() => undefined) : status
    if (take.isEnded) return
    if (answer === 'reopen') return giveUp(take, 'microphone-reopen')
    if (answer === 'denied' || answer === 'restricted') return giveUp(take, 'microphone-refused')

    publish({ phase: { kind: 'starting', asking: false } })
    notices.dismiss()
    take.live = openLiveStream({
      ...services.live,
      onChange: (live) => (current === take || landing === take) && publish({ live }),
      onLimit: () => current === take && void stop(),
      onSignedOut() {
        // What the person is saying already is kept at Stop, and transcribed once they have logged in.
        if (current !== take || take.capture) return
        cancel()
        notices.show('signed-out')
      },
    })
    publish({ live: take.live.view() })
    try {
      const devices = await services.devices().catch(() => [])
      if (take.isEnded) return
      const { deviceId, missing } = resolveMicrophone(microphone, devices)
      if (missing && microphone) notices.missing(microphone)
      const capture = await services.open(deviceId)
      if (take.isEnded) return capture.cancel()
      record(take, capture)
    } catch (error) {
      giveUp(take, error instanceof MicrophoneError ? error.kind : 'capture-failed')
    }
  }

  function record(take: Take, capture: Recorder) {
    take.capture = capture
    take.release = services.hold()
    capture.onChunk = (chunk) => take.live?.send(chunk)
    capture.onEnded = () => current === take && void stop()
    take.ticker = setInterval(() => capture.elapsedMs() >= DICTATION_MAX_MS && void stop(), TICK_MS)
    publish({ phase: { kind: 'recording' }, stream: capture.stream })
    if (!take.isSilent) cue('start')
  }

  function giveUp(take: Take, problem: DictationProblem) {
    take.live?.close()
    if (current !== take) return
    current = undefined
    rest()
    if (!take.isEnded) notices.show(problem)
  }

  /** Discards the recording. Does nothing once it is being transcribed. */
  function cancel() {
    const take = current
    if (!take) return
    current = undefined
    take.isEnded = true
    clearInterval(take.ticker)
    take.capture?.cancel()
    take.live?.close()
    take.release?.()
    rest()
  }

  /** Stops recording. The words arrive a moment later, and then `onLanded` runs. */
  async function stop(onLanded?: () => void): Promise<void> {
    const take = current
    if (!take?.capture) {
      // The person pressed Stop again while the words are being transcribed.
      if (landing && onLanded) landing.onLanded = onLanded
      return
    }
    const { capture, live } = take
    current = undefined
    landing = take
    take.isEnded = true
    take.onLanded = onLanded
    clearInterval(take.ticker)
    if (!take.isSilent) cue('stop')
    const length = capture.elapsedMs()
    const isLive = live?.view().status === 'live'
    publish({ phase: { kind: 'transcribing', live: isLive }, stream: undefined })
    try {
      const audio = await capture.stop()
      if (length < MIN_RECORDING_MS) {
        settle()
        return notices.show('too-short')
      }
      const end = isLive ? await live.finish() : undefined
      if (live && end?.complete) {
        settle()
        land(live.words(), take)
      } else {
        const { interim = '', settled = '' } = live?.view() ?? {}
        live?.close()
        publish({ phase: { kind: 'transcribing', live: false } })
        const { deliver, remember } = take
        await transcribe({ audio, deliver, heard: `${settled} ${interim}`.trim(), onLanded: take.onLanded, ...(remember && { remember }) })
      }
      if (end?.reason === 'limit' || length >= DICTATION_MAX_MS) notices.show('limit')
    } catch {
      // The recorder returned no audio.
      settle()
      notices.show('capture-failed')
    } finally {
      live?.close()
      take.release?.()
    }
  }

  function settle() {
    landing = undefined
    rest()
  }

  function land(words: string, { deliver, heard, isAsLeft, onLanded }: Landing & Partial<Recording>) {
    notices.dismiss()
    if (!words.trim()) return notices.show('nothing-heard')
    // A message that the person has gone on with isn't finished.
    const maySend = !isAsLeft || isAsLeft()
    if (deliver(words, isAsLeft && heard) && maySend) onLanded?.()
  }

  /**
   * Transcribes a whole recording. If that fails, the words heard live are inserted, and the recording is kept if trying again may help.
   */
  async function transcribe(recording: Recording): Promise<void> {
    landing = recording
    const answer = await services.transcribe(recording.audio).catch(() => ({ ok: false, failure: { kind: 'server' } }) as const)
    settle()
    if (answer.ok) return land(answer.text.trim() || recording.heard, recording)
    const { kind } = answer.failure
    if (kind === 'no-audio') return land(recording.heard, recording)
    if (!recording.isAsLeft) {
      if (recording.heard) recording.deliver(recording.heard)
      recording.isAsLeft = recording.remember?.() ?? (() => true)
    }
    if (kind === 'canceled') return
    if (describeDictationProblem(kind, currentOs()).keepsRecording) keep(recording, kind)
    else notices.show(kind)
  }

  /** Keeps a recording until its words have arrived or the person discards it. */
  function keep(recording: Recording, problem: DictationProblem) {
    const release = services.hold()
    const close = notices.keep(problem, {
      discard() {
        close()
        release()
      },
      retry() {
        // The notice stays, so that the person can try again after this dictation.
        if (current || isDictating(view.phase)) return
        close()
        publish({ phase: { kind: 'transcribing', live: false } })
        void transcribe(recording).finally(release)
      },
    })
  }

  return {
    view: () => view,
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    start,
    stop,
    cancel,
  }
}
