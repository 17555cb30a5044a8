/*
 * Opens a drawing for editing and keeps the canvas and the file in step. The first read decides
 * the view: a valid scene mounts the live canvas, and any other text shows the fallback until the
 * file becomes a drawing. The board reports its changes and, once ready, hands over its API, which
 * lets an effect start a session. From then on, reports go to the session, disk changes are pulled
 * into it, and its status and conflicts come back through callbacks. Edits left by an earlier
 * canvas are offered once a session runs.
 */
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types'
import { useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from 'react'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import { flushOnLeave } from '../../../common/files/live/flush-on-leave.ts'
import { followOwnWrites } from '../../../common/files/live/own-writes.ts'
import type { SaveStatus } from '../../../common/files/live/save-queue.ts'
import { textFiles, type ReadText } from '../../../common/files/live/text-files.ts'
import { createEditKeeper, followLeftEdits, type LeftEdits } from '../../../common/files/live/unsaved-edits.ts'
import { useFirstText } from '../../../common/files/live/use-first-text.ts'
import { usePullOnDiskChange } from '../../../common/files/live/use-pull-on-disk-change.ts'
import { UnsavedTextNote } from '../code-editor/editor-notes.tsx'
import { ReadOnlyNote, readOnlyNoteOf, SaveFailedPill, UNSAVEABLE_TEXT_NOTE } from '../viewers/states/editor-notes.tsx'
import { FileLoading } from '../../../common/pictures/file-loading.tsx'
import { UpdatedNote } from '../viewers/states/updated-note.tsx'
import { useUpdatedNote } from '../viewers/states/use-updated-note.ts'
import { BrokenDrawingError, ViewerErrorContext } from '../viewers/states/viewer-errors.ts'
import { tellUnsaved } from '../viewers/states/tell-unsaved.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { DrawingBoard, drawingCanvasOf } from './drawing-canvas.tsx'
import { createExcalidrawSession, type ExcalidrawSession, type ExternalDrawing } from './excalidraw-session.ts'
import { readDiskScene } from './restore.ts'
import type { Scene } from './scene/read.ts'
import { keptDrawing, type UnsavedDrawing } from './scene/unsaved.ts'
import { sceneReader } from './scene-reader.ts'

type ExcalidrawFileEditorProps = {
  /** Shown for a file that isn't a drawing. */
  fallback: ReactNode
  filename: string
  /**
   * Identifies the file for reading, saving and kept edits, while `filename` only names the
   * canvas.
   */
  hostPath: string
}

/** An editor for a drawing. Callers must key it by the file. */
export function ExcalidrawFileEditor({ fallback, filename, hostPath }: ExcalidrawFileEditorProps) {
  const { data, error, isFetchedAfterMount, refetch } = useFirstText(hostPath)
  // A cached text from before mounting isn't parsed until a new read has finished.
  const scene = useMemo(() => (isFetchedAfterMount && data ? readDiskScene(data.content) : undefined), [data, isFetchedAfterMount])
  if (!isFetchedAfterMount) return <FileLoading />
  // A failed read throws only if there is no text at all.
  if (!data) throw error ?? new Error('Couldn’t read the file')
  if (scene) return <LiveCanvas filename={filename} hostPath={hostPath} initial={data} scene={scene} />
  return (
    <BrokenDrawing hostPath={hostPath} readAgain={refetch}>
      {fallback}
    </BrokenDrawing>
  )
}

/** Shown for a file whose text isn't a valid drawing. Opens it as soon as it is one. */
function BrokenDrawing({ children, hostPath, readAgain }: { children: ReactNode; hostPath: string; readAgain: () => Promise<unknown> }) {
  // Reading again updates the parent's query, which swaps this for the live canvas if the text is
  // now valid.
  const file = useMemo(() => ({ pull: () => readAgain().then(() => {}) }), [readAgain])
  usePullOnDiskChange(hostPath, file)
  return <ViewerErrorContext value={broken}>{children}</ViewerErrorContext>
}
/**
 * Shared by all renders, so the context value stays the same.
 */
const broken = new BrokenDrawingError()

type LiveCanvasProps = Omit<ExcalidrawFileEditorProps, 'fallback'> & { initial: ReadText; scene: Scene }

/** `initial` and `scene` are the drawing as first read. From then on, the canvas follows the file itself. */
function LiveCanvas({ filename, hostPath, initial, scene }: LiveCanvasProps) {
  const root = useRef<HTMLDivElement>(null)
  const [api, setApi] = useState<ExcalidrawImperativeAPI>()
  const [session, setSession] = useState<ExcalidrawSession>()
  const [readOnlyNote, setReadOnlyNote] = useState(() => readOnlyNoteOf(initial))
  const isReadOnly = readOnlyNote !== undefined
  const [status, setStatus] = useState<SaveStatus>('saved')
  // Fixed at the first render, so a session starts from the scene and version that the board was
  // given, even if the props change later.
  const [shown] = useState({ scene, version: initial.version })
  /** The canvas's latest report, for a session that starts later. */
  const report = useRef<Parameters<ExcalidrawSession['onCanvasChange']>>(undefined)
  const { mark: markUpdated, ...note } = useUpdatedNote()

  // An effect event reads the latest props without being a dependency, so a render doesn't restart
  // the session.
  const begin = useEffectEvent((canvas: ExcalidrawImperativeAPI) =>
    createExcalidrawSession({
      canvas: drawingCanvasOf(canvas, root),
      files: textFiles,
      hostPath,
      initial: shown,
      keeper: createEditKeeper(keptAs(hostPath)),
      onExternalChange(change) {
        if (change.changed) markUpdated()
        reportKept(change)
      },
      onStatus(next, detail) {
        setStatus(next)
        tellUnsaved(hostPath, next, detail)
      },
      // Setting the note makes the canvas read only, and the effect below then destroys this
      // session and starts no other.
      onUnsaveable: () => setReadOnlyNote(UNSAVEABLE_TEXT_NOTE),
      reader: sceneReader,
    }),
  )
  useEffect(() => {
    if (!api || isReadOnly || !root.current) return undefined
    followOwnWrites()
    const begun = begin(api)
    // The board reports before it calls `onReady`, so without this the session would miss that
    // report and any strokes made before it started.
    if (report.current) begun.onCanvasChange(...report.current)
    setSession(begun)
    void begun.remeasureTextOnceFontsLoad()
    const stopLeaving = flushOnLeave(begun.flush, root.current)
    // The session also leaves the state, so the next render forwards no more reports to it.
    return () => {
      stopLeaving()
      setSession(undefined)
      void begun.destroy()
    }
  }, [api, isReadOnly])
  // A read-only drawing has no session, so a disk change has nothing to pull into.
  usePullOnDiskChange(hostPath, session)
  useFindTarget({ anchor: root, openFind: () => api?.toggleSidebar({ name: 'default', tab: 'search', force: true }) })

  return (
    <div className="absolute inset-0 flex flex-col" data-find-surface="" ref={root}>
      {readOnlyNote && <ReadOnlyNote>{readOnlyNote}</ReadOnlyNote>}
      {session && <LeftDrawingNote hostPath={hostPath} session={session} />}
      <div className="relative min-h-0 flex-1">
        <DrawingBoard
          name={filename}
          onChange={(...changed) => {
            // Kept even without a session, because the effect hands the last report to the session
            // it starts.
            report.current = changed
            session?.onCanvasChange(...changed)
          }}
          onReady={setApi}
          readOnly={isReadOnly}
          scene={scene}
        />
        {/* Below the canvas's toolbar. */}
        <div className="absolute inset-x-0 top-20">
          <UpdatedNote {...note} />
        </div>
        {status === 'error' && session && <SaveFailedPill onRetry={session.saveAgain} />}
      </div>
    </div>
  )
}

/** A prefix, because the code editor keeps unsaved edits of another kind for the same file. */
const keptAs = (hostPath: string) => `drawing:${hostPath}`

function reportKept({ conflicts }: ExternalDrawing) {
  if (!conflicts) return
  toast.info('Kept your version', {
    id: 'drawing-kept-yours',
    description: 'Something you changed was also changed elsewhere, and your version was kept.',
  })
}

/** Offers the edits that an earlier canvas couldn't save. */
function LeftDrawingNote({ hostPath, session }: { hostPath: string; session: ExcalidrawSession }) {
  const [left, setLeft] = useState<{ edits: LeftEdits; drawing: UnsavedDrawing }>()
  useEffect(() => {
    // Aborted on cleanup, because the callback compares the edits with this one session.
    const followed = new AbortController()
    void followLeftEdits(keptAs(hostPath), followed.signal, (edits) => {
      // Edits that can't be read as a drawing are settled without asking, like those the session
      // already has.
      const drawing = keptDrawing(edits.edits)
      // The last save may have reached the file after all.
      if (drawing && session.lacks(drawing)) setLeft({ edits, drawing })
      else edits.settle()
    })
    return () => followed.abort()
  }, [hostPath, session])
  if (!left) return null
  const settle = () => {
    left.edits.settle()
    setLeft(undefined)
  }
  const putBack = () => {
    // Puts the drawing back first, so that if this throws, the kept edits aren't settled yet.
    session.putBack(left.drawing)
    settle()
  }
  return <UnsavedTextNote excerpt="" onDiscard={settle} onPutBack={putBack} />
}
