import type { Guest } from '../../types/guests.ts'
import type { GuestPart, HeldGuest } from '../guests/held-guest.ts'

/** A guest in a partition whose rules apply to it. */
export type RuledGuest = HeldGuest & { guest: Guest; partition: string }

export type FrameDocuments = {
  follow(part: GuestPart): void
  has(frame: string): boolean
  /** The address as it was loaded, even if a script has changed it since. An empty page has the address of the page that created it. */
  loadedIn(frame: string): string | undefined
  /** The browser's ids of the current load, and of the one in progress. */
  loadIn(frame: string): string | undefined
  loadFor(frame: string): string | undefined
  /** Whether the load in progress is a reload, or a step in the frame's history. */
  isReturning(frame: string): boolean
  /** Whether the load in progress would send a form again. After a step in the history, the browser only looks for its answer in the cache. */
  sendsAgain(frame: string): boolean
  /** Frames whose next document has been answered. Until the browser reports that document, a request may come from either of the two. */
  expected: Set<string>
  /** The frame's parent. */
  around(frame: string): string | undefined
}

type HeldDocument = { parent?: string | undefined; loaded?: string; load?: string }

/** Keeps track of which document each frame of a guest holds. */
export function followDocuments(one: RuledGuest): FrameDocuments {
  const frames = new Map<string, HeldDocument>([[one.targetId, {}]])
  const expected = new Set<string>()
  const coming = new Map<string, { load: string; type: string }>()
  function documentOf(frame: string): HeldDocument {
    const own = frames.get(frame) ?? {}
    return own.parent && (!own.loaded || own.loaded.startsWith('about:')) ? documentOf(own.parent) : own
  }
  return {
    follow({ session }) {
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => void frames.set(frameId, { parent: parentFrameId }))
      session.on('Page.frameStartedNavigating', ({ frameId, loaderId, navigationType }) => {
        coming.set(frameId, { load: loaderId, type: navigationType })
      })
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
    loadFor: (frame) => coming.get(frame)?.load,
    isReturning: (frame) => /^(?:reload|restore|history)/.test(coming.get(frame)?.type ?? ''),
    sendsAgain: (frame) => /^(?:reload|restoreWithPost)/.test(coming.get(frame)?.type ?? ''),
    expected,
    around: (frame) => frames.get(frame)?.parent,
  }
}
