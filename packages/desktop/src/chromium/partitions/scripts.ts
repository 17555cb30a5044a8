import { randomBytes } from 'node:crypto'
import type { GuestScript, RunningGuestScript } from '../../types/partitions.ts'
import { OWN_WORLD } from '../app-window.ts'
import type { GuestPart } from '../guests/held-guest.ts'
import type { RuledGuest } from './ruled-guest.ts'

export type HeldScript = {
  /** Runs the script in a page or frame, and in each of its later documents. */
  addTo(one: RuledGuest, part: GuestPart): void
  running: RunningGuestScript
}

/**
 * Starts a script in its frame. It may share the JavaScript world with the page's scripts, which can change whatever they can reach. So
 * nothing here uses the page's globals once the page has begun. It is sent to the page as text.
 */
function openChannel(name: string, devices: string, run: (channel: object) => void) {
  const holder = globalThis as unknown as Record<string, ((text: string) => void) | undefined>
  const report = holder[name]
  delete holder[name]
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const detail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get
  if (!report || !detail) return
  const { apply } = Reflect
  // `document.open` removes the listeners of the window, but not these.
  const { CustomEvent: OwnEvent, dispatchEvent: dispatch, performance: hub } = globalThis
  const { parse, stringify } = JSON
  const { keys, setPrototypeOf } = Object
  const { isArray } = Array
  /** Strips what the page may have added to the prototype of every object. */
  const bare = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    const copy = setPrototypeOf(isArray(value) ? [] : {}, null) as Record<string, unknown>
    const names = keys(value)
    for (let at = 0; at < names.length; at++) copy[names[at]] = bare((value as Record<string, unknown>)[names[at]])
    return copy
  }
  let listener: ((value: unknown) => void) | undefined
  hub.addEventListener(name, (event) => listener?.(parse(apply(detail, event, []) as string)))
  run({
    send: (value: unknown) => report(stringify(bare(value ?? null))),
    onMessage(next: (value: unknown) => void) {
      listener = next
    },
    onDevices: (next: (stream: unknown) => void) => hub.addEventListener(devices, (event) => next(apply(detail, event, []))),
    tellDevices: (stream: unknown) => apply(dispatch, hub, [new OwnEvent(devices, { __proto__: null, detail: stream } as object)]),
  })
}
const secretName = () => `t${randomBytes(12).toString('hex')}`
/** The event by which scripts in the page's own world tell each other about devices. */
const DEVICES = secretName()

/** Creates a script that runs in the given guests. */
export function createScript({ source, world = 'own' }: GuestScript, guests: Iterable<RuledGuest>, removed: () => void): HeldScript {
  // A random name that no page can guess or list.
  const name = secretName()
  const text = `(${openChannel.toString()})(${JSON.stringify(name)}, ${JSON.stringify(DEVICES)}, ${source})`
  const listeners = new Set<Parameters<RunningGuestScript['onMessage']>[0]>()
  const added = new Map<GuestPart, Promise<string | undefined>>()
  let isRemoved = false
  return {
    addTo(one, part) {
      const { session } = part
      session.on('Runtime.bindingCalled', ({ name: called, payload, executionContextId }) => {
        if (called !== name || isRemoved) return
        const id = part.allWorlds.get(executionContextId) ?? part.targetId
        const message = { guest: one.guest, frame: { id, isMain: id === one.targetId }, value: JSON.parse(payload) as unknown }
        for (const listener of Array.from(listeners)) listener(message)
      })
      session.tell('Runtime.addBinding', { name, ...(world === 'own' && { executionContextName: OWN_WORLD }) })
      const script = { source: text, runImmediately: true, ...(world === 'own' && { worldName: OWN_WORLD }) }
      const adding = session.send('Page.addScriptToEvaluateOnNewDocument', script).then(
        ({ identifier }) => identifier,
        () => undefined, // The page has closed.
      )
      added.set(part, adding)
    },
    running: {
      onMessage(listener) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
      send(guest, value, frame) {
        const one = Array.from(guests).find((each) => each.guest === guest)
        // The browser copies the message from one world to the other, so that no script of the page can intercept it.
        const expression = `performance.dispatchEvent(new CustomEvent(${JSON.stringify(name)}, { detail: ${JSON.stringify(JSON.stringify(value ?? null))} }))`
        for (const part of one?.parts.values() ?? [])
          for (const [contextId, id] of part.worlds)
            if (!frame || frame.id === id) part.session.tell('Runtime.evaluate', { expression, contextId })
      },
      remove() {
        isRemoved = true
        for (const [{ session }, adding] of added)
          void adding.then((identifier) => identifier && session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
        added.clear()
        removed()
      },
    },
  }
}
