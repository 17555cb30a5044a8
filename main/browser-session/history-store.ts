import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { inTransaction, openWorkspaceDb } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import { captureServerException } from '../base/capture-exception.ts'

/** How a file was opened: "external" is by another program. */
type FileOpening = { path: string; at: number; via: string; app?: string }
/** A file that the person opened, with the last time they did, in milliseconds. It may be gone. */
type OpenedPath = { path: string; openedAt: number }
type HistoryTopics = { files: null; pages: null }

export type HistoryStore = {
  addFileOpen: (opening: FileOpening) => void
  /** The files that the person opened, the last one first, from the place `after` on. */
  openedFiles: (limit: number, after?: number) => OpenedPath[]
  /** Has what is known of a file, or of all in a folder, follow a move. Answers how many files that were. */
  moveFiles: (from: string, to: string) => number
  /** The title that a page is known by here, also where its address is written with or without a slash at the end. */
  titleOf: (url: string) => string | undefined
  /** Keeps the title that a page gave when it was asked for it. */
  setFetchedTitle: (url: string, title: string, at: number) => void
  /** Calls back after each change until the answered function is called. */
  subscribe: (topic: keyof HistoryTopics, onChange: () => void) => () => void
}

/** What the person opened, kept on this computer alone. A file's row outlives the file, so that one put back is the same recent again. */
export function createHistoryStore(database: DatabaseSync, separator: string = path.sep): HistoryStore {
  database.exec(`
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
    CREATE TABLE IF NOT EXISTS fetched_titles (url TEXT PRIMARY KEY, title TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    CREATE INDEX IF NOT EXISTS files_by_last_open ON files (last_open);
    CREATE INDEX IF NOT EXISTS file_opens_by_file ON file_opens (file_id);
    CREATE INDEX IF NOT EXISTS file_opens_by_time ON file_opens (at);
  `)
  const countOpening = database.prepare(`
    INSERT INTO files (path, open_count, last_open) VALUES (?, 1, ?)
    ON CONFLICT (path) DO UPDATE SET open_count = open_count + 1, last_open = max(last_open, excluded.last_open)
    RETURNING id`)
  const addOpening = database.prepare('INSERT INTO file_opens (file_id, at, via, app) VALUES (?, ?, ?, ?)')
  const lastOpened = database.prepare('SELECT path, last_open FROM files ORDER BY last_open DESC, id DESC LIMIT ? OFFSET ?')
  const filesWithin = database.prepare('SELECT id, path FROM files WHERE path = :folder OR substr(path, 1, length(:inside)) = :inside')
  const removeFile = database.prepare('DELETE FROM files WHERE path = ? AND id <> ?')
  const moveFile = database.prepare('UPDATE files SET path = ? WHERE id = ?')
  const fetchedTitle = database.prepare('SELECT title FROM fetched_titles WHERE url IN (:url, :twin) ORDER BY url = :url DESC LIMIT 1')
  const keepTitle = database.prepare('INSERT OR REPLACE INTO fetched_titles (url, title, at) VALUES (?, ?, ?)')
  const changes = createPublisher<HistoryTopics>((error) => captureServerException(error, { area: 'history' }))

  return {
    addFileOpen({ app, at, path: file, via }) {
      inTransaction(database, () => {
        const { id } = countOpening.get(file, at) as { id: number }
        addOpening.run(id, at, via, app ?? null)
      })
      changes.publish('files', null)
    },
    openedFiles: (limit, after = 0) =>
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
      changes.publish('files', null)
      return moved.length
    },
    titleOf(url) {
      const twin = url.endsWith('/') ? url.slice(0, -1) : `${url}/`
      return fetchedTitle.get({ url, twin })?.title as string | undefined
    },
    setFetchedTitle(url, title, at) {
      keepTitle.run(url, title, at)
      changes.publish('pages', null)
    },
    subscribe: (topic, onChange) => changes.subscribe(topic, onChange),
  }
}
type MovedRow = { id: number; path: string }

/** The store of a browser folder. A damaged file is put aside, and the history begins anew. */
export function openHistoryStore(browserDir: string): HistoryStore {
  const { database, movedAside } = openWorkspaceDb(path.join(browserDir, 'history.db'))
  if (movedAside)
    captureServerException(new Error('Moved aside a history that SQLite could not read'), { area: 'history', data: { movedAside } })
  return createHistoryStore(database)
}
