import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useElement } from '../../../hooks/use-element.ts'
import { cn } from '../../../lib/cn.ts'
import { useFindTarget } from '../../../lib/find-target.ts'
import { late } from '../../late.tsx'
import type { ChatFindHandle } from '../find/chat-find.tsx'
import { TRANSCRIPT_COLUMN } from './around-transcript.tsx'

const ChatFind = late(async () => (await import('../find/chat-find.tsx')).ChatFind)

const NO_FOLDS: ReadonlySet<string> = new Set()

type TranscriptFindOptions = {
  /** Lies in the surface whose search this is. */
  anchor: RefObject<Element | null>
  chatId: ChatId
  /** Whether the surface can be searched now. */
  isUp?: boolean
  loadOlderThrough: (messageId: string) => Promise<boolean>
  /** The keyboard goes back to where the person reads or writes. */
  onClosed: (viewport: HTMLElement | null) => void
  sessionId: SessionId
}

/** The search of a transcript, with the viewport and the column that it needs around the rows. */
export function useTranscriptFind({ anchor, isUp, onClosed, ...searched }: TranscriptFindOptions) {
  const [viewport, viewportRef] = useElement()
  const [content, contentRef] = useElement()
  const find = useRef<ChatFindHandle>(null)
  const [isFinding, setFinding] = useState(false)
  const [folds, setFolds] = useState(NO_FOLDS)
  const [wantedTurns, setWantedTurns] = useState<readonly string[]>()
  useFindTarget({
    anchor,
    enabled: isUp,
    findAgain: (isForward) => (isFinding ? find.current?.step(isForward) : setFinding(true)),
    openFind: () => (isFinding ? find.current?.focus() : setFinding(true)),
  })
  useStillView(viewport, content)
  const findRow: ReactNode = isFinding && (
    <div className="absolute inset-x-4 top-2 z-20 flex justify-end">
      <ChatFind
        {...searched}
        content={content}
        onClose={() => {
          setFinding(false)
          onClosed(viewport)
        }}
        onFolds={setFolds}
        onTurns={setWantedTurns}
        ref={find}
        viewport={viewport}
      />
    </div>
  )
  return {
    column: {
      className: 'py-4 [--table-room:max(0px,(100cqw-var(--transcript-column))/2-1.25rem)] data-finding:pt-16',
      'data-finding': isFinding ? '' : undefined,
      ref: contentRef,
    },
    findRow,
    folds,
    view: { className: cn(TRANSCRIPT_COLUMN, isFinding && 'scroll-pt-14'), ref: viewportRef },
    viewport,
    wantedTurns,
  }
}

/** The row of the search takes room above the transcript. What the reader looks at stays where it is. */
function useStillView(viewport: HTMLElement | null, content: HTMLElement | null): void {
  const inset = useRef<number>(undefined)
  // Where the view stood before: near the end, the browser moves it too as the room goes.
  const top = useRef(0)
  useLayoutEffect(() => {
    const note = () => void (top.current = viewport?.scrollTop ?? 0)
    note()
    viewport?.addEventListener('scroll', note, { passive: true })
    return () => viewport?.removeEventListener('scroll', note)
  }, [viewport])
  useLayoutEffect(() => {
    if (!viewport || !content) return
    const now = Number.parseFloat(getComputedStyle(content).paddingTop)
    const change = now - (inset.current ?? now)
    inset.current = now
    if (change && top.current > 0) viewport.scrollTo({ top: top.current + change, behavior: 'instant' })
  })
}
