import { createContext, useContext, useEffect, useRef, useState } from 'react'
import { useIsActiveTab } from '../../../../kit/hooks/active-tab.ts'
import { formatRelativeTime } from '../../../../kit/tools/relative-time.ts'
import { whenWindowSeen } from '../../../../common/base/window-seen.ts'

const UPDATED_NOTE_MS = 3000
/** A write older than this is reported with its age. */
const SAY_AGO_MS = 60_000
/**
 * A change that a view picks up this soon after its tab was opened again happened while the tab was hidden. On a busy computer the view
 * needs longer, and then the time of the write decides.
 */
const RETURN_MS = 2000

export type UpdatedNoteState = { shown: boolean; ago?: string; /** Counts the notes within one series of changes. */ turn: number }
/** Reports that the view shows a new write, made at `at`. */
export type MarkUpdated = (at?: number) => void

/** Tells the person that the file on screen was rewritten, also when they return to its tab. */
export function useUpdatedNote(): UpdatedNoteState & { mark: MarkUpdated } {
  const isActive = useIsActiveTab()
  const tab = useRef<Visits>({})
  const [unsaid, setUnsaid] = useState<{ at: number; markedAt: number }>()
  const [note, setNote] = useState<{ ago?: string; turn: number }>()

  useEffect(() => {
    tab.current = { ...tab.current, [isActive ? 'backAt' : 'leftAt']: Date.now(), hasCaughtUp: false }
  }, [isActive])

  useEffect(() => {
    if (!unsaid || !isActive) return undefined
    return whenWindowSeen(() => {
      const now = Date.now()
      const ageMs = now - momentOf(unsaid, tab.current)
      tab.current.hasCaughtUp = true
      const ago = ageMs >= SAY_AGO_MS ? formatRelativeTime(now - ageMs, now) : undefined
      setUnsaid(undefined)
      setNote((before) => ({ turn: (before?.turn ?? 0) + 1, ...(ago !== undefined && { ago }) }))
    })
  }, [isActive, unsaid])

  useEffect(() => {
    if (!note) return undefined
    const over = setTimeout(() => setNote(undefined), UPDATED_NOTE_MS)
    return () => clearTimeout(over)
  }, [note])

  const [mark] = useState((): MarkUpdated => (at) => {
    const markedAt = Date.now()
    setUnsaid({ at: at ?? markedAt, markedAt })
  })
  return { mark, shown: note !== undefined, turn: note?.turn ?? 0, ...(note?.ago !== undefined && { ago: note.ago }) }
}

/** When the person last left the tab and came back, and whether they have been told of a change since. */
type Visits = { leftAt?: number; backAt?: number; hasCaughtUp?: boolean }

/** The time to name for a write. A write that was missed while the tab was hidden keeps its own time. */
function momentOf({ at, markedAt }: { at: number; markedAt: number }, { backAt = 0, hasCaughtUp, leftAt }: Visits): number {
  if (leftAt === undefined || backAt <= leftAt || markedAt < backAt) return markedAt
  const isMissed = markedAt - backAt < RETURN_MS || (!hasCaughtUp && at > leftAt && at < backAt)
  return isMissed ? Math.min(Math.max(at, leftAt), markedAt) : markedAt
}

export const UpdatedNoteContext = createContext<MarkUpdated | undefined>(undefined)
/** For a live editor that has merged another writer's change. Does nothing where no viewer shows such notes. */
export const useMarkUpdated = (): MarkUpdated => useContext(UpdatedNoteContext) ?? nothing
const nothing = () => {}
