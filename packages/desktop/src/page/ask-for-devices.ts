import type { ScriptChannel } from '../types/partitions.ts'
import type { leaveNoDevices } from './leave-no-devices.ts'

/** What a page asks before it gets a device, and the answer. */
export type DeviceAsk = { id: number; audio: boolean; video: boolean } | { id: number; notifications: true } | { id: number; isOver: true }
export type DeviceAnswer = { id: number; isAllowed: boolean; audio?: string; video?: string }

/** Other scripts of the app are told which devices were opened (`ScriptChannel.onDevices`). */
type DeviceChannel = Omit<ScriptChannel, 'onDevices'> & { tellDevices(stream: MediaStream): void }

/**
 * Runs in every frame of a guest, in the same JavaScript world as the page's own scripts and before them. The browser's permission question
 * names neither the device nor the frame, so this asks first. A page might change any global to get at a device that it didn't ask for, so
 * nothing here uses globals once the page's scripts run. It is sent to the page as text, so it may use nothing from outside itself.
 */
export function askForDevices(channel: DeviceChannel, takeDevices: ReturnType<typeof leaveNoDevices>) {
  const { apply } = Reflect
  const OwnPromise = Promise

  const openWindow = globalThis.open
  globalThis.open = function open(this: unknown, ...given: Parameters<typeof openWindow>) {
    const opened = apply(openWindow, this, given) as Window | null
    takeDevices(opened)
    return opened
  }
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const openDocument = Document.prototype.open as (...given: unknown[]) => unknown
  Document.prototype.open = function open(this: Document, ...given: unknown[]) {
    const opened = apply(openDocument, this, given)
    if (given.length > 2) takeDevices(opened as Window | null)
    return opened
  } as typeof Document.prototype.open

  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const then = Promise.prototype.then
  const waiting: Record<number, ((answer: DeviceAnswer) => void) | undefined> = Object.create(null) as Record<number, never>
  let lastId = 0
  channel.onMessage((value) => {
    const answer = value as DeviceAnswer
    const take = waiting[answer.id]
    delete waiting[answer.id]
    take?.(answer)
  })
  const ask = (asked: { audio: boolean; video: boolean } | { notifications: true }, take: (answer: DeviceAnswer) => void) => {
    const id = ++lastId
    waiting[id] = take
    channel.send({ id, ...asked })
  }
  const refusal = () => new DOMException('Permission denied', 'NotAllowedError')

  const devices = globalThis.MediaDevices?.prototype
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const open = devices?.getUserMedia
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const list = devices?.enumerateDevices
  if (devices && open && list) {
    /** Devices have names only once the page has been given one. */
    const exchange = (
      target: MediaDevices,
      asked: MediaStreamConstraints,
      { audio, video }: DeviceAnswer,
      stream: MediaStream,
    ): Promise<MediaStream> =>
      apply(then, apply(list, target, []), [
        (known: MediaDeviceInfo[]) => {
          const chosen = { ...asked }
          const tracks = stream.getTracks()
          let isOther = false
          const choose = (kind: 'audio' | 'video', label: string | undefined) => {
            const device = label && known.find((one) => one.kind === `${kind}input` && one.label === label)
            if (!device || !asked[kind] || tracks.some((track) => track.kind === kind && track.label === label)) return
            const constraint = asked[kind]
            chosen[kind] = { ...(typeof constraint === 'object' && constraint), deviceId: { exact: device.deviceId } }
            isOther = true
          }
          choose('audio', audio)
          choose('video', video)
          if (!isOther) return stream
          for (const track of tracks) track.stop()
          return apply(open, target, [chosen]) as Promise<MediaStream>
        },
      ]) as Promise<MediaStream>

    const openAsked = (target: MediaDevices, constraints: MediaStreamConstraints | undefined) => {
      // Read the properties only once: the page's object might return something else the next time.
      const asked = { audio: constraints?.audio, video: constraints?.video }
      const audio = Boolean(asked.audio)
      const video = Boolean(asked.video)
      // Let the browser report what is wrong with the call.
      if (!audio && !video) return apply(open, target, [asked]) as Promise<MediaStream>
      return new OwnPromise<MediaStream>((resolve, reject) => {
        ask({ audio, video }, (answer) => {
          if (!answer.isAllowed) return reject(refusal())
          const end = () => channel.send({ id: answer.id, isOver: true })
          const hand = (stream: MediaStream) => {
            // Other scripts have to know of it before it may count as left over.
            channel.tellDevices(stream)
            end()
            resolve(stream)
          }
          const opened = (stream: MediaStream) => {
            const isChosen = answer.audio !== undefined || answer.video !== undefined
            if (isChosen) apply(then, exchange(target, asked, answer, stream), [hand, failed])
            else hand(stream)
          }
          const failed = (error: unknown) => {
            end()
            reject(error)
          }
          apply(then, apply(open, target, [asked]), [opened, failed])
        })
      })
    }
    devices.getUserMedia = function getUserMedia(this: MediaDevices, constraints?: MediaStreamConstraints) {
      return openAsked(this, constraints)
    }
    const old = (constraints: MediaStreamConstraints, done: (stream: MediaStream) => void, failed: (error: unknown) => void) =>
      void apply(then, openAsked(navigator.mediaDevices, constraints), [done, failed])
    for (const name of ['getUserMedia', 'webkitGetUserMedia'])
      if (name in Navigator.prototype) Object.defineProperty(Navigator.prototype, name, { value: old, configurable: true, writable: true })
  }

  const notices = globalThis.Notification
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const request = notices?.requestPermission
  if (notices && request)
    notices.requestPermission = function requestPermission(done?: (permission: NotificationPermission) => void) {
      return new OwnPromise<NotificationPermission>((resolve) => {
        const tell = (permission: NotificationPermission) => {
          resolve(permission)
          done?.(permission)
        }
        if (notices.permission !== 'default') return tell(notices.permission)
        ask({ notifications: true }, ({ isAllowed }) => {
          if (isAllowed) apply(then, apply(request, notices, []), [tell])
          else tell('denied')
        })
      })
    }
}
