import { closeSearchPanel, findNext, findPrevious } from '@codemirror/search'
import type { StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isDefinedError } from '@orpc/client'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import { flushOnLeave } from '../../../common/files/live/flush-on-leave.ts'
import type { SaveStatus } from '../../../common/files/live/save-queue.ts'
import { useFirstText } from '../../../common/files/live/use-first-text.ts'
import { registerText, takeCaret } from '../../../common/files/live/write-once-open.ts'
import { useKeptReading } from '../../../common/tabs/places/left-place.ts'
import { usePullOnDiskChange } from '../../../common/files/live/use-pull-on-disk-change.ts'
import { tellRefused } from '../set-aside/tell-refused.ts'
import { ReadOnlyNote, readOnlyNoteOf, SaveFailedPill, UNSAVEABLE_TEXT_NOTE } from '../viewers/states/editor-notes.tsx'
import { FileLoading } from '../../../common/pictures/file-loading.tsx'
import { tellUnsaved } from '../viewers/states/tell-unsaved.ts'
import { tellMerged } from '../viewers/states/tell-merged.ts'
import { useMarkUpdated } from '../viewers/states/use-updated-note.ts'
import { useAskMarks } from '../viewers/comments/use-comment-marks.ts'
import { useAskCard } from '../../../common/comments/use-comment-card.tsx'
import { useMoveAsks } from '../../../common/comments/use-move-comments.ts'
import { linesLabel } from '../../../common/comments/comment-lines.ts'
import { createCodeSession, type AskedSelection, type CodeSession, type CodeVariant } from './code-session.ts'
import { OffscreenPill } from './editor-notes.tsx'
import { CodeFindCard } from './find/code-find-card.tsx'
import { CodeFindMarks } from './find/code-find-marks.tsx'
import type { CodeFind } from './find/code-find.ts'
import { LeftText } from './left-text.tsx'
import type { ExternalChange, ReadText } from './live-text.ts'
import { offscreenOf, type Offscreen } from './offscreen-of.ts'
import { readOnlyReason } from './read-only-reason.ts'
import { UnreadText } from './unread-text.tsx'

type CodeFileEditorProps = {
  filename: string
  hostPath: string
  /** Shown for a file that is too large to open whole. */
  beginning: ReactNode
  /** Needed if the file's name doesn't tell the language. */
  language?: string | undefined
  variant: CodeVariant
  wrapLines: boolean
}

/** An editor for a file of code or text. Callers must key it by the file. */
export function CodeFileEditor({ beginning, ...props }: CodeFileEditorProps) {
  const { data, error, isFetchedAfterMount, refetch } = useFirstText(props.hostPath)
  if (!isFetchedAfterMount) return <FileLoading />
  if (isDefinedError(error) && error.code === 'TOO_LARGE') return beginning
  if (!data) return <UnreadText error={error} hostPath={props.hostPath} readAgain={refetch} />
  return <LiveCodeDocument {...props} initial={data} onTooLarge={() => void refetch()} />
}

/** Where the person has left a text. */
type LeftAt = { caret: number; scroll: StateEffect<unknown> }

/** The text as it was first read: from then on, the editor follows the file itself. */
function LiveCodeDocument({
  filename,
  hostPath,
  initial,
  language,
  onTooLarge,
  variant,
  wrapLines,
}: Omit<CodeFileEditorProps, 'beginning'> & { initial: ReadText; onTooLarge: () => void }) {
  const root = useRef<HTMLDivElement>(null)
  const parent = useRef<HTMLDivElement>(null)
  const [findHost] = useState(() => document.createElement('div'))
  const [session, setSession] = useState<CodeSession>()
  const [readOnlyNote, setReadOnlyNote] = useState(() => readOnlyNoteOf(initial) ?? readOnlyReason(initial.content))
  const [status, setStatus] = useState<SaveStatus>('saved')
  const [find, setFind] = useState<CodeFind>()
  const [findAsked, setFindAsked] = useState(0)
  const { offscreen, report, show } = useExternalChanges(session)
  const { ask, card } = useAsk(hostPath, session)

  const hearAsk = useEffectEvent((asked: AskedSelection) => ask?.(asked))
  // The file may have another name by then.
  const refused = useEffectEvent((other: string) => tellRefused(hostPath, other))
  const begin = useEffectEvent((into: HTMLElement) =>
    createCodeSession({
      filename,
      findHost,
      hostPath,
      initial,
      language,
      parent: into,
      readOnly: readOnlyNote !== undefined,
      variant,
      wrapLines,
      ...(ask && { onAsk: (asked) => hearAsk(asked) }),
      onExternalChange(change) {
        report(change)
        if (change.refused !== undefined) refused(change.refused)
      },
      onFind: setFind,
      onStatus(next, detail) {
        setStatus(next)
        tellUnsaved(hostPath, next, detail)
      },
      onTooLarge,
      onUnsaveable: () => setReadOnlyNote(UNSAVEABLE_TEXT_NOTE),
    }),
  )
  const takeIt = useEffectEvent(() => takeCaret(hostPath))
  const place = useKeptReading<LeftAt>()
  useEffect(() => {
    if (!parent.current || !root.current) return undefined
    const begun = begin(parent.current)
    setSession(begun)
    const { view } = begun
    const write = () => {
      view.focus()
      view.dispatch({ scrollIntoView: true })
    }
    const left = place.get()
    if (left) view.dispatch({ effects: left.scroll, selection: { anchor: Math.min(left.caret, view.state.doc.length) } })
    const caret = takeIt()
    if (caret && !view.state.readOnly) {
      if (caret.clicked) view.dispatch({ selection: { anchor: view.posAtCoords(caret.clicked, false) } })
      // A text that was left in the middle is back there, and needn't scroll.
      if (caret.clicked || !left) write()
      else view.focus()
      caret.onTaken()
    }
    if (!view.state.readOnly) registerText(view.contentDOM, write)
    const stopLeaving = flushOnLeave(begun.flush, root.current)
    return () => {
      stopLeaving()
      void begun.destroy()
    }
  }, [place])
  // Once the editor is out of the page, it is no longer scrolled.
  useLayoutEffect(() => {
    if (!session) return undefined
    const { view } = session
    return () => place.set({ caret: view.state.selection.main.head, scroll: view.scrollSnapshot() })
  }, [place, session])
  useEffect(() => session?.setWrapLines(wrapLines), [session, wrapLines])
  usePullOnDiskChange(hostPath, session)
  useEffect(() => {
    session?.view.contentDOM.setAttribute('aria-label', filename)
  }, [filename, session])

  // Rendered synchronously, so that the search field has the focus before the next key. Otherwise that key would be typed into the file.
  const openFind = () =>
    flushSync(() => {
      session?.openFind()
      setFindAsked((count) => count + 1)
    })
  useFindTarget({
    anchor: root,
    openFind,
    findAgain: (isForward) => (session && find ? void (isForward ? findNext : findPrevious)(session.view) : openFind()),
  })
  const closeFind = () => {
    if (!session) return
    closeSearchPanel(session.view)
    session.view.focus()
  }
  return (
    <div className="absolute inset-0 flex flex-col" data-find-surface="" ref={root}>
      {readOnlyNote && <ReadOnlyNote>{readOnlyNote}</ReadOnlyNote>}
      {session && !readOnlyNote && <LeftText hostPath={hostPath} session={session} />}
      <div className="relative min-h-0 flex-1">
        <div className="absolute inset-0" ref={parent} />
        {session && find && <CodeFindMarks find={find} view={session.view} />}
        {offscreen && <OffscreenPill onShow={show} side={offscreen} />}
        {status === 'error' && !readOnlyNote && <SaveFailedPill onRetry={() => session?.saveAgain()} />}
      </div>
      {card}
      {session && find && createPortal(<CodeFindCard asked={findAsked} find={find} onClose={closeFind} view={session.view} />, findHost)}
    </div>
  )
}

/** Tells the person about another writer's change while it is out of view, and scrolls there on request. */
function useExternalChanges(session: CodeSession | undefined) {
  const markUpdated = useMarkUpdated()
  const [latest, setLatest] = useState<ExternalChange>()
  const [offscreen, setOffscreen] = useState<Offscreen>()
  useEffect(() => {
    if (!session || !latest) return undefined
    const { scrollDOM } = session.view
    const look = () => setOffscreen(offscreenOf(session.view, latest.at))
    const frame = requestAnimationFrame(look)
    // Once the change has been in view, the notice stays away.
    const check = () => setOffscreen((before) => before && offscreenOf(session.view, latest.at))
    scrollDOM.addEventListener('scroll', check, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      scrollDOM.removeEventListener('scroll', check)
    }
  }, [latest, session])
  const [report] = useState(() => (change: ExternalChange) => {
    setLatest(change)
    markUpdated()
    if (change.overlapped) tellMerged()
  })
  const show = () => {
    if (!session || !latest) return
    const at = Math.min(latest.at, session.view.state.doc.length)
    session.view.dispatch({ effects: EditorView.scrollIntoView(at, { y: 'center' }) })
  }
  return { offscreen, report, show }
}

/** Opens the card to ask about a selection, and marks its words once the ask is staged. Returns no `ask` if no composer can take it. */
function useAsk(hostPath: string, session: CodeSession | undefined) {
  const { begin, card } = useAskCard(hostPath)
  const { mark, markAsked } = useAskMarks(hostPath, session)
  const { canMove } = useMoveAsks()
  const ask = ({ from, lines, quote, reference, to }: AskedSelection) => {
    markAsked({ from, to })
    begin({
      excerpt: quote,
      onCancel: () => markAsked(),
      onStaged(id) {
        mark(id)
        // The mark shows the words now, so the selection can go.
        session?.view.dispatch({ selection: { anchor: session.view.state.selection.main.to } })
      },
      reference,
      target: linesLabel(lines),
    })
  }
  return { ask: canMove ? ask : undefined, card }
}
