import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import type { HistoryOpening } from '../../../src/shared/browser/history.ts'

/** How a file was opened. `via` is "external" if another program did it. */
type FileOpening = { path: string; at: number; via: string; app?: string }
/** A file that the person opened and when they last did, in milliseconds. It may no longer exist. */
type OpenedPath = { path: string; openedAt: number }

export type FileHistory = {
  addFileOpen: (opening: FileOpening) => void
  /** The files that the person opened, latest first, starting at position `after`. */
  openedFiles: (limit?: number, after?: number) => OpenedPath[]
  /** Updates the history after a file or folder was moved. Returns how many files were affected. */
  moveFiles: (from: string, to: string) => number
  /** Deletes the openings since that time, or all. */
  clearFileOpens: (since?: number) => { removed: number }
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS files (
    id INTEGER PRIMARY KEY,
    path TEXT NOT NULL UNIQUE,
    open_count INTEGER NOT NULL,
    last_open INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS file_opens (
    id INTEGER PRIMARY KEY,
    file_id INTEGER NOT NULL REFERENCES files (id) ON DELETE CASCADE,
    at INTEGER NOT NULL,
    via TEXT NOT NULL,
    app TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS files_by_last_open ON files (last_open);
  CREATE INDEX IF NOT EXISTS file_opens_by_file ON file_opens (file_id);
  CREATE INDEX IF NOT EXISTS file_opens_by_time ON file_opens (at);
`

/** The history of opened files. A file's row is kept when the file is deleted, so that a restored file is the same entry again. */
export function createFileHistory(database: DatabaseSync, changed: () => void, separator: string = path.sep) {
  database.exec(TABLES)
  const countOpening = database.prepare(`
    INSERT INTO files (path, open_count, last_open) VALUES (?, 1, ?)
    ON CONFLICT (path) DO UPDATE SET open_count = open_count + 1, last_open = max(last_open, excluded.last_open)
    RETURNING id`)
  const addOpening = database.prepare('INSERT INTO file_opens (file_id, at, via, app) VALUES (?, ?, ?, ?)')
  const lastOpened = database.prepare('SELECT path, last_open FROM files ORDER BY last_open DESC, id DESC LIMIT ? OFFSET ?')
  const filesWithin = database.prepare('SELECT id, path FROM files WHERE path = :folder OR substr(path, 1, length(:inside)) = :inside')
  const removeFile = database.prepare('DELETE FROM files WHERE path = ? AND id <> ?')
  const moveFile = database.prepare('UPDATE files SET path = ? WHERE id = ?')

  /** Updates the totals after many openings were deleted. */
  function settle() {
    database.exec(`
      DELETE FROM files WHERE id NOT IN (SELECT file_id FROM file_opens);
      UPDATE files SET (open_count, last_open) = (SELECT count(*), max(at) FROM file_opens WHERE file_id = files.id)`)
  }

  const files: FileHistory = {
    addFileOpen({ app, at, path: file, via }) {
      inTransaction(database, () => {
        const { id } = countOpening.get(file, at) as { id: number }
        addOpening.run(id, at, via, app ?? null)
      })
      changed()
    },
    openedFiles: (limit = -1, after = 0) =>
      lastOpened.all(limit, after).map((row) => ({ path: String(row.path), openedAt: Number(row.last_open) })),
    moveFiles(from, to) {
      const moved = filesWithin.all({ folder: from, inside: from.endsWith(separator) ? from : from + separator }) as MovedRow[]
      if (!moved.length) return 0
      inTransaction(database, () => {
        for (const { id, path: file } of moved) {
          const now = to + file.slice(from.length)
          removeFile.run(now, id)
          moveFile.run(now, id)
        }
      })
      changed()
      return moved.length
    },
    clearFileOpens(since = 0) {
      let removed = 0
      inTransaction(database, () => {
        removed = Number(database.prepare('DELETE FROM file_opens WHERE at >= ?').run(since).changes)
        settle()
      })
      changed()
      return { removed }
    },
  }

  return {
    files,
    /** Deletes the openings that these rows represent. Call it within a transaction. */
    removeFileOpens: (openings: readonly Exclude<HistoryOpening, { kind: 'page' }>[]): number => {
      const ofFile = 'DELETE FROM file_opens WHERE file_id = (SELECT id FROM files WHERE path = ?) AND at BETWEEN ? AND ?'
      const removeInApp = database.prepare(`${ofFile} AND via <> 'external'`)
      const removeOpenWith = database.prepare(`${ofFile} AND via = 'external' AND coalesce(app, '') = ?`)
      let removed = 0
      for (const { app = '', at, kind, path: file, since } of openings) {
        const { changes } = kind === 'file' ? removeInApp.run(file, since, at) : removeOpenWith.run(file, since, at, app)
        removed += Number(changes)
      }
      if (openings.length) settle()
      return removed
    },
  }
}
type MovedRow = { id: number; path: string }
