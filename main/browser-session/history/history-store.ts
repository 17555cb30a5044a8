import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { inTransaction, openWorkspaceDb } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import type { HistoryOpening, PersonHistoryRow } from '../../../src/shared/browser/history.ts'
import { captureServerException } from '../../base/capture-exception.ts'
import { PlainError } from '../../base/plain-error.ts'
import { createFileHistory, type FileHistory } from './file-history.ts'
import { createPageHistory, SHOWN, type PageHistory } from './page-history.ts'

/** The value for "pages" lists the changed addresses. Undefined means that any may have changed. */
type HistoryTopics = { files: undefined; pages: readonly string[] | undefined }

export type HistoryStore = PageHistory &
  FileHistory & {
    /** The pages visited and files opened by the person between two times, inclusive, latest first. */
    personHistory: (range: { since: number; until: number; limit?: number }) => PersonHistoryRow[]
    /** Deletes what these rows represent. */
    removeOpenings: (openings: readonly HistoryOpening[]) => { removed: number }
    /** Calls back after each change, until the returned function is called. */
    subscribe: <Topic extends keyof HistoryTopics>(topic: Topic, onChange: (touched: HistoryTopics[Topic]) => void) => () => void
  }

/** What the person visited and opened, and what agents visited. Stored on this computer only. All calls are synchronous. */
export function createHistoryStore(database: DatabaseSync, separator: string = path.sep): HistoryStore {
  const changes = createPublisher<HistoryTopics>((error) => captureServerException(error, { area: 'history' }))
  // Overwrites deleted data on disk, which SQLite would otherwise only mark as free.
  database.exec('PRAGMA secure_delete = ON')
  const { pages, removeVisits } = createPageHistory(database, (urls) => changes.publish('pages', urls))
  const { files, removeFileOpens } = createFileHistory(database, () => changes.publish('files', undefined), separator)
  const personHistory = database.prepare(`
    SELECT 'page' AS kind, at, visits.id AS id, url AS place, title AS name FROM visits JOIN urls ON urls.id = url_id
      WHERE ${SHOWN} AND at BETWEEN :since AND :until
    UNION ALL
    SELECT CASE via WHEN 'external' THEN 'open-with' ELSE 'file' END, at, file_opens.id, path, app
      FROM file_opens JOIN files ON files.id = file_id
      WHERE at BETWEEN :since AND :until
    ORDER BY at DESC, kind DESC, id DESC LIMIT :limit`)

  /** Deleted rows remain in the write-ahead log until a checkpoint, so this runs one after each removal. */
  const erasing =
    <Given extends unknown[], Answer>(remove: (...given: Given) => Answer) =>
    (...given: Given): Answer => {
      const answer = remove(...given)
      database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
      return answer
    }

  return {
    ...pages,
    ...files,
    remove: erasing(pages.remove),
    clear: erasing(pages.clear),
    clearFileOpens: erasing(files.clearFileOpens),
    personHistory: ({ limit = -1, since, until }) => personHistory.all({ limit, since, until }).map((row) => rowOf(row as FoundRow)),
    removeOpenings: erasing((openings) => {
      const visited = openings.filter((opening) => opening.kind === 'page')
      const opened = openings.filter((opening) => opening.kind !== 'page')
      let removed = 0
      inTransaction(database, () => {
        removed = removeVisits(visited) + removeFileOpens(opened)
      })
      if (visited.length) changes.publish('pages', undefined)
      if (opened.length) changes.publish('files', undefined)
      return { removed }
    }),
    subscribe: (topic, onChange) => changes.subscribe(topic, onChange),
  }
}

type FoundRow = { kind: PersonHistoryRow['kind']; at: number; place: string; name: string | null }
function rowOf({ at, kind, name, place }: FoundRow): PersonHistoryRow {
  const when = new Date(at).toISOString()
  if (kind === 'page') return { kind, at: when, url: place, ...(name && { title: name }) }
  return kind === 'file' ? { kind, at: when, path: place } : { kind, at: when, path: place, ...(name && { app: name }) }
}

/** Opens the store in a browser folder. A damaged file is put aside, and a new history begins. */
export function openHistoryStore(browserDir: string): HistoryStore {
  const file = path.join(browserDir, 'history.db')
  try {
    const { database, movedAside } = openWorkspaceDb(file)
    if (movedAside)
      captureServerException(new Error('Moved aside a history that SQLite could not read'), { area: 'history', data: { movedAside } })
    return createHistoryStore(database)
  } catch (cause) {
    throw new PlainError(`The browser’s history, “${file}”, can’t be opened.`, { cause })
  }
}
