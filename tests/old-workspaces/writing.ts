import { mkdirSync, copyFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { EVERY_PART, writeOldStore, type Rows } from '../../main/upgrades/old-chat-store/old-store.fixture.ts'
import type { OldChat, OldFile, OldPerson } from './person.ts'
import type { Seeded } from './seeded.ts'

/** Where a maker writes: the app's own data folder, and the workspace. */
export type OldPlace = { userDataDir: string; rootDir: string }

export function write(place: string, content: string | object): void {
  mkdirSync(path.dirname(place), { recursive: true })
  writeFileSync(place, typeof content === 'string' ? content : `${JSON.stringify(content, null, 2)}\n`)
}
export const writeFiles = (folder: string, files: readonly OldFile[]) =>
  files.forEach(({ bytes, name }) => write(path.join(folder, name), bytes))

/** Front matter and text, in the format in which earlier versions wrote them. */
export const withKeys = (keys: object, text: string) =>
  `---\n${Object.entries(keys)
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}`)
    .join('\n')}\n---\n\n${text}\n`

const OTHER_PARTS = EVERY_PART.filter((part) => !('type' in part && part.type === 'text'))

type Writing = {
  /** The folder inside the chat's own where sent files are kept. */
  sentIn: string
  seeded: Seeded
  /** The name of the chat's project. */
  project?: string
  /** The newest rows are only in the log next to the database, like after a crash. */
  isInLog?: boolean
}

/** Writes a chat's database. Its first answer contains every kind of part. */
export function writeChat(file: string, chat: OldChat, { isInLog = false, project, seeded, sentIn }: Writing): void {
  const { archivedAt, createdAt, messages, session, starredAt, title, unreadAt, updatedAt } = chat
  const marks = { archivedAt, starredAt, unreadAt, project }
  const rows: Rows = {
    [`sessions:${session}`]: { id: session, createdAt, updatedAt, title, titleSettledAt: createdAt, ...known(marks) },
    [`browser-state:${session}`]: { visitedHosts: ['a.example'] },
    [`memory-reported:${session}`]: [],
  }
  for (const [index, { at, id, role, sent, words }] of messages.entries()) {
    rows[`messages:${session}:${id}`] = { id, role, metadata: { createdAt: at, sessionId: session } }
    const files = sent.map(({ bytes, name }) => ({
      filename: name,
      filePath: `./${sentIn}/${name}`,
      agentPath: `/chat/${sentIn}/${name}`,
      mimeType: 'text/plain',
      modifiedAt: at.getTime(),
      size: Buffer.byteLength(bytes),
    }))
    const parts = [
      { type: 'text', text: words, state: 'done' },
      ...(files.length ? [{ type: 'data-attachments', data: { files, folders: [{ path: '/home/sam/Docs', name: 'Docs' }] } }] : []),
      ...(index === 1 ? OTHER_PARTS : []),
    ]
    for (const part of parts) {
      const own = { id: seeded.id('prt_', at), messageId: id, sessionId: session, createdAt: at }
      const metadata = { ...own, ...('metadata' in part && (part.metadata as object)) }
      rows[`parts:${session}:${id}:${own.id}`] = { ...part, metadata }
    }
  }
  mkdirSync(path.dirname(file), { recursive: true })
  if (!isInLog) return void writeOldStore(file, rows)
  const open = `${file}.open`
  const database = writeOldStore(open, rows, { leaveOpen: true })
  for (const suffix of ['', '-wal']) copyFileSync(open + suffix, file + suffix)
  // Closing deletes the log, but the copies stay as they were.
  database.close()
  rmSync(open)
}

const known = (fields: object) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))

/** Writes settings like the betas did: those for the computer are where this version has them too, and the rest is with the workspace. */
export function writeBetaSettings(
  { dictationSounds, theme, ...settings }: OldPerson['settings'],
  { rootDir, userDataDir }: OldPlace,
): void {
  write(path.join(userDataDir, 'machine-preferences.json'), { dictationSounds, theme })
  write(path.join(rootDir, '.tesselwick/settings/preferences.json'), settings)
}
