import { useAtomValue } from 'jotai'
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import { NO_SEARCH } from '../../../kit/find/sought-words.ts'
import { late } from '../../../kit/ui/late.tsx'
import { soughtLineAtom } from '../sought-line.ts'
import type { ChatFindHandle } from '../transcript/find/chat-find.tsx'
import { TRANSCRIPT_COLUMN } from './around-transcript.tsx'

const ChatFind = late(async () => (await import('../transcript/find/chat-find.tsx')).ChatFind)
const LineSeeker = late(async () => (await import('../transcript/find/line-seeker.tsx')).LineSeeker)

const NO_FOLDS: ReadonlySet<string> = new Set()

type TranscriptFindOptions = {
  /** An element inside the surface that this search belongs to. */
  anchor: RefObject<Element | null>
  chatId: ChatId
  /** Whether this is the chat's own transcript, whose messages are here. Lines found in the chat are in that. */
  hasOwnMessages?: boolean
  /** Whether the surface can be searched now. */
  isUp?: boolean
  loadOlderThrough: (messageId: string) => Promise<boolean>
  /** Called when the search closes, to move the focus back to where the person reads or writes. */
  onClosed: (viewport: HTMLElement | null) => void
  sessionId: SessionId
}

/** The search of a transcript, and the viewport and column to put around its rows. */
export function useTranscriptFind({ anchor, hasOwnMessages = false, isUp, onClosed, ...searched }: TranscriptFindOptions) {
  const [viewport, viewportRef] = useElement()
  const [content, contentRef] = useElement()
  const find = useRef<ChatFindHandle>(null)
  const [isFinding, setFinding] = useStillFinding(viewport, content)
  const [folds, setFolds] = useState(NO_FOLDS)
  const [search, setSearch] = useState(NO_SEARCH)
  const [wantedTurns, setWantedTurns] = useState<readonly string[]>()
  useFindTarget({
    anchor,
    enabled: isUp,
    findAgain: (isForward) => (isFinding ? find.current?.step(isForward) : setFinding(true)),
    openFind: () => (isFinding ? find.current?.focus() : setFinding(true)),
  })
  const sought = useAtomValue(soughtLineAtom)
  const isSought = hasOwnMessages && isUp && sought?.chat === searched.chatId
  const drawing = { onFolds: setFolds, onSearch: setSearch, onTurns: setWantedTurns }
  const findRow: ReactNode = (
    <>
      {isSought && content && viewport && <LineSeeker {...searched} {...drawing} content={content} sought={sought} viewport={viewport} />}
      {isFinding && (
        <div className="absolute inset-x-4 top-2 z-20 flex justify-end">
          <ChatFind
            {...searched}
            {...drawing}
            content={content}
            onClose={() => {
              setFinding(false)
              onClosed(viewport)
            }}
            ref={find}
            viewport={viewport}
          />
        </div>
      )}
    </>
  )
  return {
    column: {
      className: 'py-4 [--table-room:max(0px,(100cqw-var(--transcript-column))/2-1.25rem)] data-finding:pt-16',
      'data-finding': isFinding ? '' : undefined,
      ref: contentRef,
    },
    findRow,
    folds,
    search,
    view: { className: cn(TRANSCRIPT_COLUMN, isFinding && 'scroll-pt-14'), ref: viewportRef },
    viewport,
    wantedTurns,
  }
}

/**
 * Whether the search row is open. Keeps what the reader is looking at in place when the row opens or closes above the transcript. Measures
 * only then, because that makes the browser lay out the page.
 */
function useStillFinding(viewport: HTMLElement | null, content: HTMLElement | null) {
  const [isFinding, setFinding] = useState(false)
  /** Taken before the change, since the browser also scrolls when the row disappears near the end. */
  const before = useRef<{ inset: number; top: number }>(undefined)
  const change = (next: boolean) => {
    if (viewport && content) before.current = { inset: insetOf(content), top: viewport.scrollTop }
    setFinding(next)
  }
  useLayoutEffect(() => {
    const held = before.current
    before.current = undefined
    if (!held?.top || !viewport || !content) return
    viewport.scrollTo({ top: held.top + insetOf(content) - held.inset, behavior: 'instant' })
  }, [content, isFinding, viewport])
  return [isFinding, change] as const
}

const insetOf = (content: HTMLElement) => Number.parseFloat(getComputedStyle(content).paddingTop)
