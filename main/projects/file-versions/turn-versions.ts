import path from 'node:path'
import { filesNamedIn } from '@tesselwick/workspace/lib/chat-list/rows/reply-links.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isAtOrIn } from '../../permissions/places/host-paths.ts'
import { currentHash, keepVersion } from './keep-version.ts'
import { takeOriginals, type VersionEntry } from './originals.ts'
import { readerOfChat } from './read-by-rules.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { keptOf, placesNow, saveVersions, versionRecords } from './version-records.ts'

/** Files of one reply that get a version. */
export const MOST_FILES = 100

type Turn = { chatId: ChatId; messages: readonly SessionMessage[]; sessionId: SessionId }

const turnOf = (messages: readonly SessionMessage[]) => messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)

/** Writes onto a finished turn's reply what its files held before it, and which versions it leaves. */
export async function keepTurnFileVersions({ chatId, messages, sessionId }: Turn): Promise<void> {
  const reply = turnOf(messages).findLast(({ role }) => role === 'assistant')
  // In every case: it ends their tracking.
  const originals = takeOriginals(sessionId)
  const isRecorded = reply?.parts.some((part) => part.type === 'data-fileVersions' && part.data.kind === undefined)
  if (!reply || isRecorded) return
  const of = { chatId, messageId: reply.id, sessionId }
  const changed = await withWhatIsLeft(originals)
  if (changed.length) await saveVersions(of, { files: changed, kind: 'original' })
  const named = await keepNamedFiles({ chatId, messages, sessionId })
  if (named.length) await saveVersions(of, { files: named })
  if (changed.length || named.length) await trimVersions(versionsFoldersIn(workDir(chatId)))
}

/** With how the turn left each file: only so can it be told later whether somebody changed it since. */
async function withWhatIsLeft(originals: readonly VersionEntry[]): Promise<VersionEntry[]> {
  const left = await Promise.all(originals.map(({ hostPath }) => currentHash(hostPath)))
  return originals.flatMap((entry, index) => (left[index] === entry.hash ? [] : [{ ...entry, left: left[index] ?? null }]))
}

/** Keeps a version of every file that the reply hands over. */
export async function keepNamedFiles({ chatId, messages, sessionId }: Turn): Promise<VersionEntry[]> {
  const text = turnOf(messages)
    .filter(({ role }) => role === 'assistant')
    .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])))
    .join('\n\n')
  const named = [...new Set(filesNamedIn(text))].filter((each) => !each.endsWith('/')).slice(0, MOST_FILES)
  if (!named.length) return []
  const [places, records, read] = await Promise.all([placesNow(chatId, named), versionRecords(chatId), readerOfChat({ chatId, sessionId })])
  const work = workDir(chatId)
  const folder = path.join(work, VERSIONS_FOLDER)
  const done = new Set<string>()
  const kept: VersionEntry[] = []
  for (const written of named) {
    const file = places.get(written)
    if (file === undefined || done.has(file) || versionsFoldersIn(work).some((each) => isAtOrIn(each, file))) continue
    done.add(file)
    const version = await keepVersion({ file, folder, read: () => read(file), ...keptOf(records, file, folder) }).catch(() => undefined)
    if (version) kept.push({ ...version, hostPath: file, path: written })
  }
  return kept
}
