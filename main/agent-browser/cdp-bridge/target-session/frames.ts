import type { CdpSend } from '../cdp-messages.ts'

type Frame = {
  /** Whether the client was told of the frame. */
  isAnnounced: boolean
  frameId: string
  /** The session of the parent frame; undefined if that is the page itself. */
  parent: string | undefined
  url: string
}
type Attached = { sessionId: string; targetInfo: { targetId: string; type: string; url: string } }

type FramesInput = {
  /** The tab's own session id, as the client knows it. */
  sessionId: string
  send: CdpSend
  hides: (address: string) => boolean
}

/** The frames in a page that come from other sites. The client drives each by a session of its own. */
export function createFrames({ hides, send, sessionId }: FramesInput) {
  const frames = new Map<string, Frame>()

  function attach({ targetInfo, ...rest }: Attached, parent: string | undefined) {
    if (targetInfo.type !== 'iframe') return
    const isAnnounced = !hides(targetInfo.url) && (parent === undefined || frames.get(parent)?.isAnnounced === true)
    frames.set(rest.sessionId, { isAnnounced, frameId: targetInfo.targetId, parent, url: targetInfo.url })
    if (!isAnnounced) return
    const params = { ...rest, targetInfo, waitingForDebugger: false }
    send({ method: 'Target.attachedToTarget', params, sessionId: parent ?? sessionId })
  }
  function drop(id: string) {
    const frame = frames.get(id)
    if (!frame) return
    frames.delete(id)
    for (const [inner, { parent }] of Array.from(frames)) if (parent === id) drop(inner)
    if (!frame.isAnnounced) return
    const params = { sessionId: id, targetId: frame.frameId }
    send({ method: 'Target.detachedFromTarget', params, sessionId: frame.parent ?? sessionId })
  }

  return {
    /** Handles an event. Returns whether it was about frames that come and go, or came from a frame that isn't held. */
    take(method: string, params: unknown, from: string | undefined): boolean {
      const frame = from === undefined ? undefined : frames.get(from)
      if (from !== undefined && !frame) return true
      if (method === 'Target.attachedToTarget') attach(params as Attached, from)
      if (method === 'Target.detachedFromTarget') drop((params as Attached).sessionId)
      if (method === 'Page.frameNavigated' && frame) {
        const { id, url } = (params as { frame: { id: string; url: string } }).frame
        if (id === frame.frameId) frame.url = url
      }
      return method.startsWith('Target.')
    },
    isAnnounced: (id: string): boolean => frames.get(id)?.isAnnounced === true,
    addressOf: (id: string): string | undefined => frames.get(id)?.url,
    isClosed: (id: string): boolean => hides(frames.get(id)?.url ?? ''),
    dropAll() {
      for (const [id, { parent }] of Array.from(frames)) if (parent === undefined) drop(id)
    },
  }
}
