import { foldMarks, foldText } from '@tesselwick/shared/folding.ts'
import { wordRanges, wordsOf } from '@tesselwick/shared/word-ranges.ts'
import { inTransaction, versionMatches, workspaceTables } from '../database/workspace-db.ts'
import type { ChatId } from '../ids/folder-name.ts'

// What was said in the chats, in this computer's database, so that it can be searched without reading them.

/** Texts are stored in pieces of about this many characters. A chat that grows only changes its last one. */
const PIECE_LENGTH = 4000
/** The row of a piece is the chat's number times this, and its place in the chat. */
const MOST_PIECES = 2 ** 20
/** Shorter words aren't in the index, so all texts are searched for them. */
const SHORTEST_INDEXED = 3

/** Only a thread of its own waits here. */
const LOCK_WAIT_MS = 30_000

/** Raise this when the tables hold something else than before, so that they are made anew. */
const TABLES_VERSION = 2
/**
 * Each stamp begins with this. Raise it when other texts of a chat are kept than before: all chats are then read again in the background,
 * and only what differs is written. Until then, the texts of before are searched.
 */
const TEXTS_VERSION = '3 '
const TABLES = `
  CREATE TABLE IF NOT EXISTS searched_chats (number INTEGER PRIMARY KEY, chat TEXT NOT NULL UNIQUE, stamp TEXT NOT NULL) STRICT;
  CREATE VIRTUAL TABLE IF NOT EXISTS said USING fts5 (words, tokenize = 'trigram', columnsize = 0)
`
/** The index holds its texts without accents. These are the lines that have some, each in its place, and blank ones for the others. */
const WRITTEN = 'CREATE TABLE IF NOT EXISTS said_as_written (piece INTEGER PRIMARY KEY, lines TEXT NOT NULL) STRICT'
const PIECES = 'said LEFT JOIN said_as_written ON piece = said.rowid'
const tables = workspaceTables((database) => {
  database.exec(`PRAGMA busy_timeout = ${LOCK_WAIT_MS}`)
  inTransaction(database, () => {
    if (!versionMatches(database, 'said', `${TABLES_VERSION}${TABLES}`))
      database.exec('DROP TABLE IF EXISTS searched_chats; DROP TABLE IF EXISTS said; DROP TABLE IF EXISTS said_as_written')
    database.exec(`${TABLES}; ${WRITTEN}`)
  })
  const latestPerChat = `SELECT rowid / ${MOST_PIECES} AS chat, max(rowid) AS piece FROM said WHERE`
  return {
    database,
    find: database.prepare('SELECT number, stamp FROM searched_chats WHERE chat = ?'),
    names: database.prepare('SELECT number, chat FROM searched_chats'),
    // The stamp follows once everything is in.
    add: database.prepare("INSERT INTO searched_chats (chat, stamp) VALUES (?, '') RETURNING number"),
    stamp: database.prepare('UPDATE searched_chats SET stamp = ? WHERE number = ?'),
    forget: database.prepare('DELETE FROM searched_chats WHERE number = ?'),
    pieces: database.prepare(`SELECT words, lines FROM ${PIECES} WHERE said.rowid BETWEEN ? AND ? ORDER BY said.rowid`),
    addPiece: database.prepare('INSERT INTO said (rowid, words) VALUES (?, ?)'),
    // An earlier build of the app leaves the lines of pieces that it replaces.
    addWritten: database.prepare('REPLACE INTO said_as_written (piece, lines) VALUES (?, ?)'),
    removePieces: database.prepare('DELETE FROM said WHERE rowid BETWEEN ? AND ?'),
    removeWritten: database.prepare('DELETE FROM said_as_written WHERE piece BETWEEN ? AND ?'),
    piece: database.prepare(`SELECT words, lines FROM ${PIECES} WHERE said.rowid = ?`),
    matching: database.prepare(`${latestPerChat} said MATCH ? GROUP BY 1`),
    like: (count: number) => database.prepare(`${latestPerChat} ${Array(count).fill("words LIKE ? ESCAPE '\\'").join(' OR ')} GROUP BY 1`),
  }
})

type Tables = NonNullable<ReturnType<typeof tables>>

export const searchedChats = (): ChatId[] => (tables()?.names.all() ?? []).map(({ chat }) => chat as ChatId)

/** The stamp of the files from which a chat was read, if that was finished. */
export function stampOfSaid(chat: ChatId): string | undefined {
  const stamp = tables()?.find.get(chat)?.stamp
  return typeof stamp === 'string' && stamp.startsWith(TEXTS_VERSION) ? stamp.slice(TEXTS_VERSION.length) : undefined
}

/**
 * Brings what is known of a chat up to date with its texts. Yields after each piece, since no other process or thread can write to the
 * database during one.
 */
export function* keepSaid(chat: ChatId, texts: readonly string[], stamp: string): Generator<void, void, void> {
  const opened = tables()
  if (!opened) return
  const number = Number((opened.find.get(chat) ?? opened.add.get(chat))?.number)
  const [first, last] = rowsOf(number)
  const pieces = piecesOf(texts).map(foldedPiece)
  const before = opened.pieces.all(first, last)
  const same = before.findIndex(({ lines, words }, index) => words !== pieces[index]?.words || lines !== pieces[index].lines)
  const start = same < 0 ? before.length : same
  if (start < before.length) {
    inTransaction(opened.database, () => removePieces(opened, first + start, last))
    yield
  }
  for (let place = start; place < pieces.length; place++) {
    const { lines, words } = pieces[place]
    inTransaction(opened.database, () => {
      opened.addPiece.run(first + place, words)
      if (lines === null) opened.removeWritten.run(first + place, first + place)
      else opened.addWritten.run(first + place, lines)
    })
    yield
  }
  opened.stamp.run(TEXTS_VERSION + stamp, number)
}

export function forgetSaid(chat: ChatId): void {
  const opened = tables()
  const number = opened?.find.get(chat)?.number
  if (!opened || typeof number !== 'number') return
  inTransaction(opened.database, () => {
    removePieces(opened, ...rowsOf(number))
    opened.forget.run(number)
  })
}

function removePieces({ removePieces: remove, removeWritten }: Tables, first: number, last: number): void {
  remove.run(first, last)
  removeWritten.run(first, last)
}

const rowsOf = (number: number): [first: number, last: number] => [number * MOST_PIECES, (number + 1) * MOST_PIECES - 1]

/** The text of a piece for the index, and its lines that differ there. */
function foldedPiece(text: string): { lines: string | null; words: string } {
  const words = foldMarks(text)
  if (words === text) return { lines: null, words }
  const folded = words.split('\n')
  const lines = text.split('\n').map((line, index) => (line === folded[index] ? '' : line))
  return { lines: lines.join('\n'), words }
}

/** Cuts texts at their line breaks, and lines that are too long between words. */
function piecesOf(texts: readonly string[]): string[] {
  const pieces: string[] = []
  let piece = ''
  const add = (line: string) => {
    if (piece && piece.length + line.length > PIECE_LENGTH) {
      pieces.push(piece)
      piece = ''
    }
    piece += piece ? `\n${line}` : line
  }
  for (const text of texts) {
    for (const line of text.split('\n')) {
      let rest = line.trim()
      while (rest.length > PIECE_LENGTH) {
        const space = rest.lastIndexOf(' ', PIECE_LENGTH)
        const end = space > 0 ? space : PIECE_LENGTH
        add(rest.slice(0, end))
        rest = rest.slice(end).trimStart()
      }
      if (rest) add(rest)
    }
  }
  return (piece ? [...pieces, piece] : pieces).slice(0, MOST_PIECES)
}

/** The chats in which all the words were said, each with a line that holds them, or at least one of them. */
export function findSaid(search: string): Map<ChatId, string> {
  const opened = tables()
  // Long words are rare, so the search is over sooner if one was never said.
  const words = Array.from(new Set(wordsOf(search))).toSorted((one, other) => other.length - one.length)
  if (!opened || !words.length) return new Map()
  let found: Map<number, number> | undefined
  for (const word of words) {
    const having = chatsSaying(word, opened)
    const before = found
    // Of the pieces found, keep that with the longest word.
    found = before ? new Map(Array.from(before).filter(([chat]) => having.has(chat))) : having
    if (!found.size) return new Map()
  }
  const indexed = words.filter(isIndexed)
  const together = indexed.length > 1 ? piecesBy(opened.matching.all(indexed.map(quoted).join(' '))) : undefined
  const names = new Map(opened.names.all().map(({ chat, number }) => [Number(number), chat as ChatId]))
  return new Map(
    Array.from(found ?? []).flatMap(([chat, piece]): [ChatId, string][] => {
      const name = names.get(chat)
      const text = opened.piece.get(together?.get(chat) ?? piece)
      return name && text ? [[name, lineWith(words, text)]] : []
    }),
  )
}

const isIndexed = (word: string) => Array.from(word).length >= SHORTEST_INDEXED
const quoted = (word: string) => `"${word.replaceAll('"', '""')}"`
const piecesBy = (rows: Record<string, unknown>[]) => new Map(rows.map(({ chat, piece }) => [Number(chat), Number(piece)]))

function chatsSaying(word: string, { like, matching }: Tables): Map<number, number> {
  if (isIndexed(word)) return piecesBy(matching.all(quoted(word)))
  // The database ignores the case of ASCII letters only.
  const spellings = new Set([word, word.toUpperCase(), word.charAt(0).toUpperCase() + word.slice(1)])
  const patterns = Array.from(spellings, (spelling) => `%${spelling.replace(/[\\%_]/g, '\\$&')}%`)
  return piecesBy(like(patterns.length).all(...patterns))
}

/** How much of a line is given, which is more than a row shows. */
const LINE_LENGTH = 240
/** How much of it comes before the first word found. */
const LEAD = 60

/** The line of a piece that has the most of the words, as it was written. */
function lineWith(words: readonly string[], piece: Record<string, unknown>): string {
  const lines = String(piece.words).split('\n')
  let best = { count: 0, at: 0 }
  for (const [at, line] of lines.entries()) {
    const folded = foldText(line)
    const count = words.filter((word) => folded.includes(word)).length
    if (count > best.count) best = { count, at }
    if (count === words.length) break
  }
  const line = (typeof piece.lines === 'string' && piece.lines.split('\n')[best.at]) || lines[best.at]
  if (line.length <= LINE_LENGTH) return line
  const [at = 0] = wordRanges(line, words.join(' ')) ?? []
  const start = at <= LEAD ? 0 : line.indexOf(' ', at - LEAD) + 1
  return `${start ? '…' : ''}${line.slice(start > at ? at : start, start + LINE_LENGTH)}`
}
