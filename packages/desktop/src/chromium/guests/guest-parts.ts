import { heldKey, isSentByAgent, isSentByApp, KEYS_KEPT_MS, type GuestPageNews } from '../../page/guest-news.ts'
import { hideAppTime } from '../../page/hide-app-time.ts'
import { keepListening } from '../../page/keep-listening.ts'
import { watchGuest } from '../../page/watch-guest.ts'
import { watchKeys } from '../../page/watch-keys.ts'
import { watchZoom } from '../../page/watch-zoom.ts'
import { OWN_WORLD, REPORT_NAME, reportFrom } from '../app-window.ts'
import { LOCAL_HOST, withShownAddresses } from '../partitions/local-files.ts'
import type { Pipe, Session } from '../pipe.ts'
import type { GuestPart, HeldGuest } from './held-guest.ts'

type PartsOptions = {
  chords: string[]
  /** The chords that the page gets first. */
  unusedChords: string[]
  /** The script in the page puts this before each chord that it reports. */
  chordLine: string
  /** A frame or a worker of the page has started, and waits to be released. */
  attached: (part: GuestPart) => void
  heard: (part: GuestPart, news: GuestPageNews, frame: string) => void
}

/**
 * Follows the page and everything in it that has a session of its own. For example, the person's keys may go to a frame of another site.
 */
export function watchParts(one: HeldGuest, { session: sessionOf, end }: Pipe, { attached, heard, ...chords }: PartsOptions) {
  const hasFrames = (kind: string) => kind === 'page' || kind === 'iframe'

  function watch(session: Session, told: { targetId: string; kind: string; address: string; parent?: GuestPart }): GuestPart {
    const frames = new Map<string, string | undefined>([[told.targetId, undefined]])
    const part: GuestPart = { ...told, session, worlds: new Map(), allWorlds: new Map(), frames }
    one.parts.set(told.targetId, part)
    const frameId = told.parent && told.targetId
    session.onAny((event, params) => {
      if (!one.hearers.size) return
      const told = withShownAddresses(params)
      for (const hearer of one.hearers) hearer(event, told, frameId)
    })
    if (hasFrames(told.kind)) watchFrames(part)
    if (one.isWithoutWorkers) keepWorkersOut(session, true)
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, type: kind, url: address } = targetInfo
      const inner = watch(sessionOf(sessionId), { targetId, kind, address, parent: part })
      attached(inner)
      inner.session.tell('Runtime.runIfWaitingForDebugger')
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      // A frame that goes to another site has its next session by then.
      for (const [id, inner] of one.parts) if (inner.session === sessionOf(sessionId)) one.parts.delete(id)
      end(sessionId)
    })
    // Don't set a filter: whatever it left out would wait for ever.
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    return part
  }

  function watchFrames(part: GuestPart) {
    const { session, worlds, allWorlds, frames } = part
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = context.auxData as { frameId?: string }
      if (frameId) allWorlds.set(context.id, frameId)
      if (context.name === OWN_WORLD && frameId) worlds.set(context.id, frameId)
    })
    for (const known of [worlds, allWorlds]) {
      session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => void known.delete(executionContextId))
      session.on('Runtime.executionContextsCleared', () => known.clear())
    }
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => void frames.set(frameId, parentFrameId))
    session.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && void frames.delete(frameId))
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== REPORT_NAME) return
      const news = JSON.parse(payload) as GuestPageNews
      if (news.kind === 'closedRoot') openFocusedRoot(session, executionContextId).catch(() => {}) // The page has closed.
      else heard(part, news, worlds.get(executionContextId) ?? part.targetId)
    })
    session.tell('Page.enable')
    const source = `(${hideAppTime.toString()})(${isSentByApp.toString()})`
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true })
    reportFrom(session, keepListening, {})
    reportFrom(session, watchKeys, { ...chords, keysKeptMs: KEYS_KEPT_MS }, heldKey, isSentByApp, isSentByAgent)
    reportFrom(session, watchGuest, { localHost: LOCAL_HOST }, watchZoom)
  }

  watch(one.session, { targetId: one.targetId, kind: 'page', address: '' })
}

/** Hands our script the closed shadow root with the focus, if there is one. The person may be about to enter a password there. */
async function openFocusedRoot(session: Session, contextId: number): Promise<void> {
  const { result } = await session.send('Runtime.evaluate', { expression: 'tesselwickKeys.focused()', contextId })
  if (result.objectId === undefined) return
  const { node } = await session.send('DOM.describeNode', { objectId: result.objectId })
  session.tell('Runtime.releaseObject', { objectId: result.objectId })
  const root = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === 'closed')
  if (!root) return
  const { object } = await session.send('DOM.resolveNode', { backendNodeId: root.backendNodeId, executionContextId: contextId })
  if (object.objectId === undefined) return
  const functionDeclaration = 'function() { tesselwickKeys.openRoot(this) }'
  await session.send('Runtime.callFunctionOn', { objectId: object.objectId, functionDeclaration })
  session.tell('Runtime.releaseObject', { objectId: object.objectId })
}

/** Whether sites' service workers may answer for the next pages there. */
export function keepWorkersOut(session: Session, isOut: boolean): void {
  session.tell('Network.setBypassServiceWorker', { bypass: isOut })
  session.tell(isOut ? 'Network.enable' : 'Network.disable')
}
