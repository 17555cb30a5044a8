import type { Guest } from '../../types/guests.ts'
import type { GuestPart, HeldGuest } from '../guests/held-guest.ts'

/** A guest of a partition whose rules hold for it. */
export type RuledGuest = HeldGuest & { guest: Guest; partition: string }

export type FrameDocuments = {
  follow(part: GuestPart): void
  has(frame: string): boolean
  /** As it was loaded, whatever its script made of the address since. An empty page speaks as the one that made it. */
  loadedIn(frame: string): string | undefined
  /** What is around the frame. */
  around(frame: string): string | undefined
}

/** Which document each frame of a guest holds. */
export function followDocuments(one: RuledGuest): FrameDocuments {
  const frames = new Map<string, { parent?: string; loaded?: string }>([[one.targetId, {}]])
  function loadedIn(frame: string): string | undefined {
    const { parent, loaded } = frames.get(frame) ?? {}
    return parent && (!loaded || loaded.startsWith('about:')) ? loadedIn(parent) : loaded
  }
  return {
    follow({ session }) {
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => void frames.set(frameId, { parent: parentFrameId }))
      session.on('Page.frameNavigated', ({ frame }) => {
        frames.set(frame.id, { parent: frame.parentId ?? frames.get(frame.id)?.parent, loaded: frame.url })
      })
      session.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && void frames.delete(frameId))
    },
    has: (frame) => frames.has(frame),
    loadedIn,
    around: (frame) => frames.get(frame)?.parent,
  }
}
