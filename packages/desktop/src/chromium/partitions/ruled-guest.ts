import type { Guest } from '../../types/guests.ts'
import type { GuestPart, HeldGuest } from '../guests/held-guest.ts'

/** A guest of a partition whose rules hold for it. */
export type RuledGuest = HeldGuest & { guest: Guest; partition: string }

export type FrameDocuments = {
  follow(part: GuestPart): void
  has(frame: string): boolean
  /** As it was loaded, whatever its script made of the address since. An empty page speaks as the one that made it. */
  loadedIn(frame: string): string | undefined
  /** The browser's id of that load, and of the one that is on its way. */
  loadIn(frame: string): string | undefined
  loadFor(frame: string): string | undefined
  /** Frames whose next document was answered: until the browser tells of it, nobody knows which of the two asks. */
  expected: Set<string>
  /** What is around the frame. */
  around(frame: string): string | undefined
}

type HeldDocument = { parent?: string | undefined; loaded?: string; load?: string }

/** Which document each frame of a guest holds. */
export function followDocuments(one: RuledGuest): FrameDocuments {
  const frames = new Map<string, HeldDocument>([[one.targetId, {}]])
  const expected = new Set<string>()
  const coming = new Map<string, string>()
  function documentOf(frame: string): HeldDocument {
    const own = frames.get(frame) ?? {}
    return own.parent && (!own.loaded || own.loaded.startsWith('about:')) ? documentOf(own.parent) : own
  }
  return {
    follow({ session }) {
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => void frames.set(frameId, { parent: parentFrameId }))
      session.on('Page.frameStartedNavigating', ({ frameId, loaderId }) => void coming.set(frameId, loaderId))
      session.on('Page.frameNavigated', ({ frame }) => {
        frames.set(frame.id, { parent: frame.parentId ?? frames.get(frame.id)?.parent, loaded: frame.url, load: frame.loaderId })
        expected.delete(frame.id)
      })
      session.on('Page.frameDetached', ({ frameId, reason }) => {
        if (reason !== 'remove') return
        frames.delete(frameId)
        coming.delete(frameId)
      })
    },
    has: (frame) => frames.has(frame),
    loadedIn: (frame) => documentOf(frame).loaded,
    loadIn: (frame) => documentOf(frame).load,
    loadFor: (frame) => coming.get(frame),
    expected,
    around: (frame) => frames.get(frame)?.parent,
  }
}
