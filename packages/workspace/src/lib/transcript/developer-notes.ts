import type { SessionId } from '../ids/store-id.ts'
import type { DataPartName } from '../session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { DataPart, SessionMessagePart } from '../session-message/part.ts'
import { isDataPart, isToolPart } from '../session-message/predicates.ts'
import { firstWords, noteName, rowsByPart, type RowPlace } from './step-lines.ts'
import type { Turn } from './turns/turn.ts'

// Lists what the model was told during a session, and to which row of the transcript each note belongs. The texts themselves are loaded
// separately, one note at a time.

const NOTE_MARKS = [
  'apps',
  'chats',
  'command',
  'computer',
  'cut',
  'dictation',
  'error',
  'file',
  'files',
  'folder',
  'instructions',
  'limit',
  'memory',
  'model',
  'note',
  'once',
  'permission',
  'project',
  'question',
  'replaced',
  'screen',
  'skill',
  'tabs',
  'task',
  'thought',
  'time',
] as const
export type DeveloperNoteMark = (typeof NOTE_MARKS)[number]

export type DeveloperNote = {
  /** The id of the note's part. */
  id: string
  mark: DeveloperNoteMark
  label: string
  side: 'left' | 'right'
  /** The transcript row beside which the note is shown. The kind `bubble` is the person's message. */
  row: string
  rowKind: RowPlace['rowKind'] | 'bubble'
  rowLabel: string
  /** The turn whose Worked row hides that row. */
  foldedIn?: string
  isError?: true
}

/** The content of a note's card: the text that the model read or, if the model was never told, what is known about the note. */
export type DeveloperNoteBody = { text?: string; detail?: string; wasSent: boolean }

/** Every row with notes makes the window's layout slower, and a long chat has thousands of notes. */
const MOST_NOTES = 500

const MARKS: Partial<Record<DataPartName, DeveloperNoteMark>> = {
  appEvent: 'apps',
  asks: 'file',
  attachments: 'files',
  backgroundProcesses: 'command',
  branchedFrom: 'chats',
  browserStatus: 'tabs',
  chatChanges: 'chats',
  chatContext: 'chats',
  contextRollover: 'cut',
  dateChange: 'time',
  environmentChange: 'computer',
  fileVersions: 'file',
  folderChanges: 'folder',
  fromChat: 'task',
  intent: 'thought',
  jobEvent: 'command',
  maxSteps: 'limit',
  memory: 'memory',
  messageGap: 'time',
  modelChange: 'model',
  outputLimit: 'limit',
  pageTakeover: 'tabs',
  permissionAnswer: 'permission',
  project: 'project',
  questionAnswer: 'question',
  requestFailure: 'error',
  setupNews: 'skill',
  signedIn: 'apps',
  skillMentions: 'skill',
  taskEvent: 'task',
  toolResultsCleared: 'cut',
  unknown: 'error',
  viewContext: 'screen',
  workspaceInstructions: 'instructions',
}

/**
 * The newest notes of a session, in the order in which they happened. `isNote` returns whether a part told the model something, or kept it
 * from being told. Leaves out the session's initial context and what a task inherited from its chat.
 */
export function developerNotes(
  messages: readonly SessionMessage[],
  { isNote, sessionId, turns }: { isNote: (part: SessionMessagePart) => boolean; sessionId: SessionId; turns: readonly Turn[] },
): DeveloperNote[] {
  const notes: DeveloperNote[][] = []
  let count = 0
  let end = messages.length
  for (const turn of turns.toReversed()) {
    if (turn.inherited || count >= MOST_NOTES) break
    let start = end - 1
    while (start > 0 && messages[start].id !== turn.id) start--
    const own = messages.slice(start, end).filter(({ metadata, role }) => role !== 'session-context' && metadata.sessionId === sessionId)
    end = start
    const found = notesOfTurn(turn, own, isNote)
    notes.push(found)
    count += found.length
  }
  return notes.toReversed().flat().slice(-MOST_NOTES)
}

type Place = Pick<DeveloperNote, 'row' | 'rowKind' | 'rowLabel'>

function notesOfTurn(turn: Turn, messages: readonly SessionMessage[], isNote: (part: SessionMessagePart) => boolean): DeveloperNote[] {
  if (!messages.some(({ parts }) => parts.some(isNote))) return []
  const { opener } = turn
  const said = firstWords(opener?.text?.text ?? opener?.fromChat?.text ?? '')
  const bubble: Place = { row: `message:${turn.id}`, rowKind: 'bubble', rowLabel: said || 'Message' }
  const placeOf = placesIn(turn, messages)
  return messages.flatMap(({ id, parts }) =>
    parts.filter(isNote).map((part): DeveloperNote => {
      const isOpeners = id === opener?.message.id
      const place = (!isOpeners && placeOf(part)) || bubble
      return {
        id: part.metadata.id,
        ...namedNote(part),
        side: isOpeners ? 'right' : 'left',
        ...place,
        ...(turn.foldedRowIds.has(place.row) && { foldedIn: turn.id }),
      }
    }),
  )
}

/** Finds the row for a part: its own row, or else that of the next part in the turn, or else the last row. */
function placesIn({ rows }: Turn, messages: readonly SessionMessage[]): (part: SessionMessagePart) => RowPlace | undefined {
  const own = rowsByPart(rows)
  // An error's row belongs to the whole message, so it comes after all of its parts.
  for (const { id, kind } of rows) if (kind === 'error') own.set(id, { row: id, rowKind: kind, rowLabel: 'Error' })
  const places = new Map<string, RowPlace>()
  let last: RowPlace | undefined
  let next: RowPlace | undefined
  for (const id of messages.flatMap((message) => [...message.parts.map(({ metadata }) => metadata.id), message.id]).toReversed()) {
    next = own.get(id) ?? next
    last ??= next
    if (next) places.set(id, next)
  }
  return ({ metadata }) => places.get(metadata.id) ?? last
}

function namedNote(part: SessionMessagePart): Pick<DeveloperNote, 'isError' | 'label' | 'mark'> {
  if (isToolPart(part)) return { label: 'Stopped call', mark: 'replaced' }
  if (part.type === 'data-requestNote') {
    const { kind } = part.data
    return { label: kind, mark: kind === 'budget' || kind === 'output-limit' ? 'limit' : 'once' }
  }
  const mark = MARKS[part.type.slice('data-'.length) as DataPartName] ?? 'note'
  return { label: noteName(part.type), mark, ...(mark === 'error' && { isError: true }) }
}

/** Notes that the model never reads, because they are for the app or the person. */
const TELLS_NOTHING: ReadonlySet<string> = new Set<DataPart['type']>([
  'data-fileChanges',
  'data-ratingCard',
  'data-stepFacts',
  'data-workSummary',
])

/** Whether a part may be a note. Used when nobody knows what the model read, as in a chat that never ran. */
export const mayBeNote = (part: SessionMessagePart): boolean => isDataPart(part) && !TELLS_NOTHING.has(part.type)
