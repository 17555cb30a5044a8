/** Page to main process: the kinds of devices that the frame is capturing, such as "audio,video". Empty for none. */
export const PAGE_CAPTURE_CHANNEL = 'page-capture'
/** Main process to page: ends every track as if its device had been removed. Each frame answers with a report. */
export const PAGE_CAPTURE_STOP_CHANNEL = 'page-capture-stop'
/** Main process to page, with a boolean: replaces sound and picture with silence and black, or restores them. */
export const PAGE_CAPTURE_PAUSE_CHANNEL = 'page-capture-pause'

/** A message's channel and its value. */
export type CaptureMessage = [channel: string, value?: unknown]
type CaptureChannel = {
  send(message: CaptureMessage): void
  onMessage(listener: (message: unknown) => void): void
  onDevices(listener: (stream: MediaStream) => void): void
}
const CHANNELS = { report: PAGE_CAPTURE_CHANNEL, stop: PAGE_CAPTURE_STOP_CHANNEL, pause: PAGE_CAPTURE_PAUSE_CHANNEL }

/** Runs in every frame of a page, in the same JavaScript world as the page's scripts. `secret` is a name that no page can guess. */
export const captureScript = (secret: string): string => `(${followCaptures.toString()})(${JSON.stringify({ ...CHANNELS, secret })})`

/**
 * Reports what a frame captures, and stops or silences it. The page might change any global, so nothing here uses globals once the page's
 * scripts run. It is sent to the page as text, so it may use nothing from outside itself.
 */
const followCaptures = (names: typeof CHANNELS & { secret: string }) => (channel: CaptureChannel) => {
  if (!globalThis.MediaStreamTrack) return
  const { apply, getOwnPropertyDescriptor } = Reflect
  /* oxlint-disable typescript/unbound-method -- Each is called for its own object. */
  const { CustomEvent: OwnCustomEvent, Event: OwnEvent, MediaStream: Stream, MediaStreamTrack: Track } = globalThis
  const { addEventListener: listen, dispatchEvent: dispatch } = EventTarget.prototype
  const { preventDefault } = Event.prototype
  const { clone: cloneStream, getTracks } = Stream.prototype
  const { clone: cloneTrack, stop } = Track.prototype
  /* oxlint-enable typescript/unbound-method */
  const reader = <Value>(of: object, name: string) => {
    const get = getOwnPropertyDescriptor(of, name)?.get
    return (from: object) => get && (apply(get, from, []) as Value)
  }
  const kindOf = reader<'audio' | 'video'>(Track.prototype, 'kind')
  const stateOf = reader<string>(Track.prototype, 'readyState')
  const detailOf = reader<unknown>(CustomEvent.prototype, 'detail')
  const enabled = getOwnPropertyDescriptor(Track.prototype, 'enabled')
  if (!enabled?.get || !enabled.set) return
  const isEnabled = enabled.get
  const enable = enabled.set

  /** `isWanted` remembers what the page sets while the track is paused. */
  type Held = { track: MediaStreamTrack; isWanted: boolean }
  const bare = <Value>() => ({ __proto__: null }) as unknown as Record<number | string, Value | undefined>
  const held = bare<Held>()
  let last = 0
  let isPaused = false
  let told: string | undefined = ''

  function each(work: (one: Held, at: number) => void) {
    for (let at = 1; at <= last; at++) {
      const one = held[at]
      if (one) work(one, at)
    }
  }
  function heldOf(track: MediaStreamTrack) {
    let found: Held | undefined
    each((one) => {
      if (one.track === track) found = one
    })
    return found
  }
  function report() {
    let audio = false
    let video = false
    each(({ track }) => {
      if (kindOf(track) === 'audio') audio = true
      else video = true
    })
    const now = audio && video ? 'audio,video' : audio ? 'audio' : video ? 'video' : ''
    if (now === told) return
    told = now
    if (!now) isPaused = false
    channel.send([names.report, now])
  }
  function letGo(track: MediaStreamTrack) {
    each((one, at) => {
      if (one.track === track) delete held[at]
    })
    report()
  }
  function follow(track: MediaStreamTrack, isWanted = apply(isEnabled, track, []) as boolean) {
    if (heldOf(track) || stateOf(track) === 'ended') return
    const one: Held = { track, isWanted }
    held[++last] = one
    if (isPaused) apply(enable, track, [false])
    apply(listen, track, ['ended', () => letGo(track)])
    // A frame may change tracks that belong to the frames around it, so the frame that holds a track answers these events.
    const hearOthers = (event: Event) => {
      const wanted = detailOf(event)
      if (typeof wanted === 'boolean' && !isPaused) return
      if (typeof wanted === 'boolean') one.isWanted = wanted
      apply(preventDefault, event, [])
    }
    apply(listen, track, [names.secret, hearOthers])
    report()
  }
  const tracksOf = (stream: MediaStream) => apply(getTracks, stream, []) as MediaStreamTrack[]
  channel.onDevices((stream) => {
    const tracks = tracksOf(stream)
    for (let at = 0; at < tracks.length; at++) follow(tracks[at])
  })
  channel.onMessage((message) => {
    const [name, value] = message as CaptureMessage
    if (name === names.stop) {
      each(({ track }) => {
        apply(stop, track, [])
        // The page gets the same event as if the device had been unplugged.
        apply(dispatch, track, [new OwnEvent('ended')])
      })
      told = undefined
      report()
    }
    if (name !== names.pause || isPaused === Boolean(value) || !told) return
    isPaused = Boolean(value)
    each((one) => {
      if (isPaused) one.isWanted = apply(isEnabled, one.track, []) as boolean
      apply(enable, one.track, [!isPaused && one.isWanted])
    })
  })

  /** Whether the track comes from a device, in any frame. With a value, whether the frame that holds the track has stored it for later. */
  const isTaken = (track: MediaStreamTrack, isWanted?: boolean) =>
    !apply(dispatch, track, [new OwnCustomEvent(names.secret, { __proto__: null, cancelable: true, detail: isWanted } as object)])
  Object.defineProperty(Track.prototype, 'enabled', {
    ...enabled,
    get(this: MediaStreamTrack) {
      return isPaused ? (heldOf(this)?.isWanted ?? apply(isEnabled, this, [])) : apply(isEnabled, this, [])
    },
    set(this: MediaStreamTrack, isWanted: unknown) {
      if (!isTaken(this, Boolean(isWanted))) apply(enable, this, [isWanted])
    },
  })
  Track.prototype.stop = function (this: MediaStreamTrack) {
    apply(stop, this, [])
    letGo(this)
  }
  Track.prototype.clone = function (this: MediaStreamTrack) {
    const copy = apply(cloneTrack, this, []) as MediaStreamTrack
    if (isTaken(this)) follow(copy, heldOf(this)?.isWanted)
    return copy
  }
  Stream.prototype.clone = function (this: MediaStream) {
    const copy = apply(cloneStream, this, []) as MediaStream
    const tracks = tracksOf(this)
    const copies = tracksOf(copy)
    for (let at = 0; at < copies.length; at++) if (isTaken(tracks[at])) follow(copies[at], heldOf(tracks[at])?.isWanted)
    return copy
  }
}
