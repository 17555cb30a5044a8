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

/** Front matter and text, as earlier versions wrote both into a person's files. */
export const withKeys = (keys: object, text: string) =>
  `---\n${Object.entries(keys)
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}`)
    .join('\n')}\n---\n\n${text}\n`

const OTHER_PARTS = EVERY_PART.filter((part) => !('type' in part && part.type === 'text'))

type Writing = {
  /** In which folder, from the chat's own, the chat keeps what the person sent. */
  sentIn: string
  seeded: Seeded
  /** The name by which the chat's project is known. */
  project?: string
  /** The newest rows are in the log beside the database alone, as after a crash. */
  isInLog?: boolean
}

/** Writes a chat's database. Its first answer has every kind of part there is. */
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
  // It takes the log with it, and the copies stay as they were.
  database.close()
  rmSync(open)
}

const known = (fields: object) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))

/** The betas kept what a person chose for the computer in this version's place, and the rest with the workspace. */
export function writeBetaSettings(
  { dictationSounds, theme, ...settings }: OldPerson['settings'],
  { rootDir, userDataDir }: OldPlace,
): void {
  write(path.join(userDataDir, 'machine-preferences.json'), { dictationSounds, theme })
  write(path.join(rootDir, '.tesselwick/settings/preferences.json'), settings)
}
