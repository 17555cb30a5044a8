import { TextSelection } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { nameOf } from '../../../../shared/host-path.ts'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { type MouseEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useGesturesFor } from '../../../common/files/open/use-gestures-for.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { scrollingAncestorOf } from '../../../kit/hooks/use-near-viewport.ts'
import { registerText, takeCaret } from '../../../common/files/live/write-once-open.ts'
import { useKeptReading } from '../../../common/tabs/places/left-place.ts'
import type { ReadText } from '../../../common/files/live/text-files.ts'
import { usePullOnDiskChange } from '../../../common/files/live/use-pull-on-disk-change.ts'
import { linesLabel } from '../../../common/comments/comment-lines.ts'
import { LeftText } from '../code-editor/left-text.tsx'
import { useAskMarks } from '../viewers/comments/use-comment-marks.ts'
import { tellRefused } from '../set-aside/tell-refused.ts'
import { SaveFailedPill } from '../viewers/states/editor-notes.tsx'
import { FileLoading } from '../../../common/pictures/file-loading.tsx'
import { tellUnsaved } from '../viewers/states/tell-unsaved.ts'
import { Prose } from '../../../common/markdown/prose.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useAskCard } from '../../../common/comments/use-comment-card.tsx'
import { useMoveAsks } from '../../../common/comments/use-move-comments.ts'
import { fencesOf } from './code-and-html/fence-records.ts'
import type { EditorHost, EditorSession } from './editor-part.ts'
import { EDITOR_PARTS } from './editor-parts.ts'
import { resolveImageSrc } from './insertions/resolve-image-src.ts'
import { createEditorSession, type AskRequest, type ExternalChange } from './session/editor-session.ts'
import './markdown-editor.css'
import { UpdatedPill } from '../viewers/comments/updated-pill.tsx'

type LiveDocumentProps = {
  hostPath: string
  /** The file as it was first read: from then on, the document follows it itself. */
  initial: ReadText
  /** Called when the editor couldn't be created. */
  onFailed: () => void
  /** Called when the file turns out to have an encoding that can't be written back. */
  onUnsaveable: () => void
  /** Called after another writer's change was applied. */
  onUpdated: () => void
}
type Live = { host: EditorHost; session: EditorSession }

/** A Markdown file that is edited as a formatted page. It scrolls in its container. */
export function LiveDocument({ hostPath, initial, onFailed, onUnsaveable, onUpdated }: LiveDocumentProps) {
  const [root, setRoot] = useElement()
  const [live, setLive] = useState<Live>()
  const [isUnsaved, setUnsaved] = useState(false)
  const [changed, setChanged] = useState<ExternalChange>()
  const [frontMatter, setFrontMatter] = useState(() => ({ text: splitFrontMatter(initial.content).fm, revision: 0 }))
  const gesturesFor = useGesturesFor()
  const session = live?.session
  const { ask, card } = useAsk(hostPath, session)

  const hearAsk = useEffectEvent((asked: AskRequest) => ask?.(asked))
  // The file may have another name by then.
  const refused = useEffectEvent((other: string) => tellRefused(hostPath, other))
  const told = useRef<string>(undefined)
  const begin = useEffectEvent((into: HTMLElement) =>
    createEditorSession({
      hostPath,
      initial,
      root: into,
      ...(ask && { onAsk: (asked) => hearAsk(asked) }),
      onExternalChange(change) {
        setChanged(change)
        if (change.refused !== undefined) refused(change.refused)
        if (change.keptYours) {
          // The next save removes the other version from the file.
          const copy = { label: 'Copy the other', onClick: () => void navigator.clipboard.writeText(change.leftOut) }
          toast.message('Kept your version', {
            id: `kept-yours:${hostPath}`,
            description: sentence(change.result),
            ...(change.leftOut && { action: copy }),
          })
        }
        onUpdated()
      },
      onFrontMatter: (text) => setFrontMatter(({ revision }) => ({ text, revision: revision + 1 })),
      onOpenLink(target, inNewTab) {
        const { primary, separate } = gesturesFor(target)
        ;(inNewTab ? separate : primary)?.run()
      },
      onStatus(next, detail) {
        // Only failures cause a render, because a React render while typing makes React check the whole text.
        if (next === 'saved') setUnsaved(false)
        else if (next === 'error') setUnsaved(true)
        // Tell the person once, however often saving is tried again.
        if (next === 'error' && told.current === detail) return
        if (next === 'error' || next === 'saved') told.current = detail
        tellUnsaved(hostPath, next, detail)
      },
      onUnformatted: (cause) =>
        toast.error('Couldn’t save some formatting', { cause, description: 'The words themselves are in the file.' }),
      onUnsaveable,
      renderFence: fencesOf(into).render,
      resolveSrc: resolveImageSrc,
    }),
  )
  const takeIt = useEffectEvent(() => takeCaret(hostPath))
  const caretLeft = useKeptReading<number>('caret')
  const fail = useEffectEvent(() => onFailed())
  useEffect(() => {
    if (!root) return undefined
    let isGone = false
    let end = () => {}
    begin(root).then(
      (begun) => {
        const { view } = begun.session
        end = () => {
          caretLeft.set(view.state.selection.head)
          void begun.session.destroy()
        }
        if (isGone) return end()
        setLive(begun)
        registerText(view.dom, () => write(view))
        const left = caretLeft.get()
        if (left !== undefined) placeCaret(view, Math.min(left, view.state.doc.content.size))
        const caret = takeIt()
        if (!caret) return
        // A click below the text means its end.
        const { clicked } = caret
        if (clicked) writeOnAt(view, view.posAtCoords({ left: clicked.x, top: clicked.y })?.pos ?? view.state.doc.content.size)
        // A text that was left in the middle is back there, and needn't scroll.
        else if (left === undefined) writeOnAt(view, 0)
        else view.focus()
        caret.onTaken()
      },
      (cause: unknown) => {
        if (isGone) return
        toast.error('Couldn’t open the editor', { cause })
        fail()
      },
    )
    return () => {
      isGone = true
      end()
    }
  }, [caretLeft, root])
  usePullOnDiskChange(hostPath, session)
  useEffect(() => {
    session?.view.dom.setAttribute('aria-label', nameOf(hostPath))
  }, [hostPath, session])

  const props = live && { ...live, frontMatter: frontMatter.text, frontMatterRevision: frontMatter.revision }
  const scroller = useMemo(() => root && scrollingAncestorOf(root), [root])
  const press = useRef<Point>({ clientX: 0, clientY: 0 })
  return (
    <div className="relative flex min-h-full flex-col">
      <div className="sticky top-0 z-10">{session && <LeftText hostPath={hostPath} session={session} />}</div>
      {!live && <FileLoading />}
      <div
        className="flex grow cursor-text flex-col px-14 pt-8"
        onClick={(event) => session && !wasDragged(press.current, event) && writeBeside(session.view, event)}
        onPointerDown={({ clientX, clientY }) => (press.current = { clientX, clientY })}
      >
        <div className="mx-auto flex w-full max-w-148 grow cursor-auto flex-col">
          {props && EDITOR_PARTS.map(({ Above }, index) => Above && <Above {...props} key={index} />)}
          <Prose className="relative" data-live-markdown="" headings="document" ref={setRoot} size="md" />
          {props && EDITOR_PARTS.map(({ Beside }, index) => Beside && <Beside {...props} key={index} />)}
        </div>
      </div>
      <div className="sticky bottom-0 z-10">
        {isUnsaved ? (
          <SaveFailedPill
            onRetry={() => {
              // If the person tries again, show the result even if the reason is the same.
              told.current = undefined
              session?.saveAgain()
            }}
          />
        ) : (
          changed?.element && scroller && <OffscreenChange element={changed.element} scroller={scroller} />
        )}
      </div>
      {card}
    </div>
  )
}

const sentence = (words: string) => `${words.charAt(0).toUpperCase()}${words.slice(1)}.`

function writeOnAt(view: EditorView, at: number) {
  placeCaret(view, at)
  write(view)
}

function placeCaret(view: EditorView, at: number) {
  const { doc, tr } = view.state
  const place = doc.resolve(at)
  view.dispatch(tr.setSelection(TextSelection.between(place, place)))
}

function write(view: EditorView) {
  view.focus()
  view.dispatch(view.state.tr.scrollIntoView())
}

type Point = Pick<MouseEvent, 'clientX' | 'clientY'>

const DRAGGED_FROM_PX = 4
const wasDragged = (from: Point, to: Point) => Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY) > DRAGGED_FROM_PX

/**
 * A click below the text puts the caret at its end, in a new paragraph if necessary, and one above it into its first line. The margins at
 * its sides belong to the text itself, where the browser places the caret.
 */
function writeBeside(view: EditorView, event: MouseEvent) {
  const { clientX, clientY, currentTarget, shiftKey, target } = event
  const isBelow = target === view.dom && !shiftKey && clientY >= (view.dom.lastElementChild?.getBoundingClientRect().bottom ?? 0)
  if (target !== currentTarget && !isBelow) return
  // The browser would still move the caret to where the pointer is.
  event.preventDefault()
  const { doc, schema, tr } = view.state
  if (isBelow && doc.lastChild?.type !== schema.nodes.paragraph) tr.insert(doc.content.size, schema.nodes.paragraph.create())
  const at = isBelow ? tr.doc.content.size : (view.posAtCoords({ left: clientX, top: view.dom.getBoundingClientRect().top + 1 })?.pos ?? 0)
  view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(at), isBelow ? -1 : 1)).scrollIntoView())
  view.focus()
}

/** Opens the card to ask about a selection, and marks its words. Returns no `ask` if no composer can take it. */
function useAsk(hostPath: string, session: EditorSession | undefined) {
  const { begin, card } = useAskCard(hostPath)
  const { mark, markAsked } = useAskMarks(hostPath, session)
  const { canMove } = useMoveAsks()
  const ask = ({ block, from, lines, quote, rect, to }: AskRequest) => {
    const where = lines ? linesLabel(lines) : 'selected text'
    markAsked({ from, to })
    begin({
      excerpt: quote,
      onCancel: () => markAsked(),
      onStaged(id) {
        mark(id)
        // The person writes on behind these words.
        if (!session) return
        writeOnAt(session.view, session.view.state.selection.to)
      },
      reference: { getBoundingClientRect: rect, ...(session && { contextElement: session.view.dom }) },
      target: block === undefined ? where : `${block} · ${where}`,
    })
  }
  return { ask: canMove ? ask : undefined, card }
}

type Side = 'above' | 'below'

/** A block that shows less than this at an edge counts as out of view. */
const EDGE_PX = 24

/** Says that another writer changed a block out of view, and scrolls there when clicked. */
function OffscreenChange({ element, scroller }: { element: HTMLElement; scroller: HTMLElement }) {
  const [side, setSide] = useState<Side>()
  useEffect(() => {
    const frame = requestAnimationFrame(() => setSide(sideOf(element, scroller)))
    // Once any part of the change has been in view, the notice stays away.
    const look = () => setSide((before) => before && (isSeen(element, scroller) ? undefined : before))
    scroller.addEventListener('scroll', look, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      scroller.removeEventListener('scroll', look)
    }
  }, [element, scroller])
  if (!side) return null
  const show = () => element.scrollIntoView({ behavior: 'instant', block: 'center' })
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-4 flex justify-center">
      <UpdatedPill direction={side} onClick={show} />
    </div>
  )
}

function sideOf(element: HTMLElement, scroller: HTMLElement): Side | undefined {
  if (!element.isConnected) return undefined
  const [block, view] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()]
  if (block.top > view.bottom - EDGE_PX) return 'below'
  return block.bottom < view.top + EDGE_PX ? 'above' : undefined
}

function isSeen(element: HTMLElement, scroller: HTMLElement): boolean {
  if (!element.isConnected) return true
  const [block, view] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()]
  return block.bottom > view.top && block.top < view.bottom
}
