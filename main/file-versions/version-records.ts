import { existsSync } from 'node:fs'
import { joint } from '@tesselwick/shared/joint.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { resolvePlaces } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import type { ChatPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Known } from './keep-version.ts'
import { type Noted, notedVersions, noteVersions, type OwnVersion, stretchOf, type TurnPlaces } from './noted-versions.ts'

// The versions that a chat kept, as its replies record them. The records travel with the chat; the copies don't. Other computers write
// records too, so for its own versions this computer trusts its own notes.

type VersionEntry = DataParts['fileVersions']['files'][number]

type Kind = NonNullable<DataParts['fileVersions']['kind']> | 'reply'

export type VersionRecord = Omit<OwnVersion, 'number'> & {
  at: Date
  device: string
  /** Where the file is on this computer now. */
  file: string
  kind: Kind
  /** What the person had asked for, if a reply handed the file over. */
  label: string
  messageId: MessageId
  number: number
  recordedIn: { part: PartId; index: number }
}
type Unnumbered = Omit<VersionRecord, 'number'> & { number?: number }

/** How a chat spells its paths. */
export const versionPaths = joint<() => ChatPathServices>('versionPaths', () => {
  throw new Error('The paths of chats can’t be looked up yet')
})

const LABEL_LENGTH = 80
const labelOf = (message: SessionMessage | undefined) => {
  const text =
    message?.parts
      .find((part) => part.type === 'text')
      ?.text.trim()
      .split('\n')[0] ?? ''
  return text.length > LABEL_LENGTH ? `${startOfText(text, LABEL_LENGTH).trimEnd()}…` : text
}

/** Every version that the chat kept, the oldest first. */
export async function versionRecords(chatId: ChatId): Promise<VersionRecord[]> {
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  const own = sessionOfChat(chatId)
  const ids = sessions.ok && sessions.value.length ? sessions.value.map(({ id }) => id) : own ? [own] : []
  const seen = new Set<PartId>()
  const found: Unnumbered[] = []
  for (const sessionId of ids) {
    const transcript = await ChatReads.transcript({ chatId, sessionId })
    if (transcript.ok) found.push(...recordsIn(transcript.value, seen))
  }
  const noted = found.flatMap(await ownVersionsOf(chatId))
  const places = await currentPlacesOf(chatId, [...new Set(noted.flatMap(({ hostPath, real = hostPath }) => [hostPath, real]))])
  const records = noted.map(({ hostPath, real, ...record }) => ({
    ...record,
    hostPath,
    file: places.get(hostPath) ?? hostPath,
    ...(real !== undefined && { real: places.get(real) ?? real }),
  }))
  return numberInOrder(records.toSorted((one, other) => one.at.getTime() - other.at.getTime()))
}

/**
 * Takes this computer's versions from its own notes alone, since any other computer can claim to be this one. A branch repeats the replies of
 * another chat, which alone can undo them, so what those found isn't a version of the branch.
 */
async function ownVersionsOf(chatId: ChatId): Promise<(record: Unnumbered) => Unnumbered[]> {
  const here = thisDevice()
  const keyOf = (reply: string, kind: string, { copy, hash, hostPath }: Pick<OwnVersion, 'copy' | 'hash' | 'hostPath'>) =>
    JSON.stringify([reply, kind, hostPath, hash, copy])
  const all = await notedVersions(chatId)
  const toldAs = (kind: string) => (kind === 'unclaimed' ? 'original' : kind)
  const noted = new Map(all.flatMap(({ files, kind, reply }) => files.map((file) => [keyOf(reply, toldAs(kind), file), file] as const)))
  return ({ real: _real, ...record }) => {
    if (record.device !== here) return [record]
    const own = noted.get(keyOf(record.messageId, record.kind, record))
    if (own) return [{ ...record, ...(own.real !== undefined && { real: own.real }) }]
    const { copy: _copy, ...told } = record
    return record.kind === 'original' ? [] : [told]
  }
}

export async function currentPlacesOf(chatId: ChatId, paths: readonly string[]): Promise<Map<string, string>> {
  if (!paths.length) return new Map()
  const places = await resolvePlaces({ chatId, filePaths: [...paths] }, versionPaths()())
  return new Map(Array.from(places).flatMap(([given, { here }]) => (here ? [[given, here]] : [])))
}

/** A task's transcript repeats the beginning of its chat, so each part counts only once. */
function recordsIn(messages: readonly SessionMessage[], seen: Set<PartId>): Unnumbered[] {
  let asked: SessionMessage | undefined
  let isAtWork = false
  return messages.flatMap((message) => {
    // What the person says while a turn works is not what it was asked for.
    if (message.role === 'user' && !(isAtWork && message.metadata.joinedMidTurn)) asked = message
    if (message.role === 'assistant') isAtWork = message.parts.some(isToolPart)
    return message.parts.flatMap((part): Unnumbered[] => {
      if (part.type !== 'data-fileVersions' || seen.has(part.metadata.id)) return []
      seen.add(part.metadata.id)
      const { device, files, kind = 'reply' } = part.data
      return files.map((entry, index) => ({
        ...entry,
        at: part.metadata.createdAt,
        device,
        file: entry.hostPath,
        kind,
        label: kind === 'reply' ? labelOf(asked) : '',
        messageId: message.id,
        recordedIn: { part: part.metadata.id, index },
      }))
    })
  })
}

/** Gives every record a number. All computers get the same numbers, since records are only ever added. */
export function numberInOrder(records: readonly Unnumbered[]): VersionRecord[] {
  const files = new Map<string, { last: VersionRecord; top: number }>()
  return records.map((record) => {
    const before = files.get(record.file)
    const isSame = record.kind !== 'restored' && before?.last.hash === record.hash
    const number = record.number ?? (isSame ? before.last.number : (before?.top ?? 0) + 1)
    const numbered = { ...record, number }
    files.set(record.file, { last: numbered, top: Math.max(before?.top ?? 0, number) })
    return numbered
  })
}

/** What has to be known of a file to keep another version of it. */
export function keptOf(records: readonly VersionRecord[], file: string): Required<Known> {
  const here = thisDevice()
  return {
    kept: records
      .filter((record) => record.file === file)
      .map(({ copy, device, hash, number, size }) => ({ hash, number, size, ...(copy !== undefined && device === here && { copy }) })),
  }
}

/** Fills in the numbers that older builds didn't record, as the versions list shows them. */
export async function withVersionNumbers<Message extends Pick<SessionMessage, 'parts'>>(
  chatId: ChatId,
  messages: Message[],
): Promise<Message[]> {
  const lacks = ({ parts }: Message) =>
    parts.some((part) => part.type === 'data-fileVersions' && part.data.files.some(({ number }) => number === undefined))
  if (!messages.some(lacks)) return messages
  const numbers = new Map(
    (await versionRecords(chatId)).map(({ number, recordedIn: { index, part } }) => [`${part} ${index}`, number] as const),
  )
  return messages.map((message) =>
    lacks(message)
      ? withFiles(message, (entry, index, { id }) => {
          const number = entry.number ?? numbers.get(`${id} ${index}`)
          return number === undefined ? entry : { ...entry, number }
        })
      : message,
  )
}

/** Leaves out copies that aren't on this computer. The reply's card then shows the file as it is now. */
export function withCopiesHere<Message extends Pick<SessionMessage, 'parts'>>(messages: Message[]): Message[] {
  const here = thisDevice()
  const isAway = (device: string, { copy }: VersionEntry) => copy !== undefined && !(device === here && existsSync(copy))
  return messages.map((message) => {
    const hasAway = message.parts.some(
      (part) => part.type === 'data-fileVersions' && part.data.files.some((file) => isAway(part.data.device, file)),
    )
    if (!hasAway) return message
    return withFiles(message, (entry, _, { device }) => {
      if (!isAway(device, entry)) return entry
      const { copy: _copy, ...rest } = entry
      return rest
    })
  })
}

function withFiles<Message extends Pick<SessionMessage, 'parts'>>(
  message: Message,
  change: (entry: VersionEntry, index: number, part: { device: string; id: PartId }) => VersionEntry,
): Message {
  const parts = message.parts.map((part) => {
    if (part.type !== 'data-fileVersions') return part
    const of = { device: part.data.device, id: part.metadata.id }
    return { ...part, data: { ...part.data, files: part.data.files.map((entry, index) => change(entry, index, of)) } }
  })
  return { ...message, parts }
}

/** The most files that the chat's log names of one reply or undo. This computer's notes name all. */
export const MOST_TOLD = 500

export type OnReply = { chatId: ChatId; messageId: MessageId; sessionId: SessionId }
type Written = Pick<DataParts['fileVersions'], 'kind' | 'moved' | 'trashed'> & Pick<Noted, 'undoes'> & { files: readonly OwnVersion[] }

export async function saveVersions(reply: OnReply, { files, kind, undoes, ...told }: Written, isTold = true): Promise<void> {
  await noteVersions(reply.chatId, { reply: reply.messageId, kind: kind ?? 'reply', files: Array.from(files), undoes })
  if (isTold) await tellVersions(reply, { files, kind, ...told })
}

/**
 * Saves how a turn found files and places, and how it left them, again if more has been read of its journal. The chat's records leave out files
 * without a copy.
 */
export async function saveOriginals(
  reply: OnReply,
  files: readonly OwnVersion[],
  places: TurnPlaces & Pick<Noted, 'journal'>,
): Promise<void> {
  const before = (await notedVersions(reply.chatId)).findLast((note) => stretchOf(note) === stretchOf(places))
  if (!before && !files.length && Object.keys(places).length === 1) return
  const keyOf = ({ hash, hostPath }: OwnVersion) => `${hash} ${hostPath}`
  const told = new Set(before?.files.map(keyOf))
  const copied = files.filter((file) => file.copy !== undefined && !told.has(keyOf(file)))
  await noteVersions(reply.chatId, { ...places, reply: reply.messageId, kind: 'original', files: Array.from(files) })
  if (copied.length) await tellVersions(reply, { files: copied, kind: 'original' })
}

/** Saves what a file held before a change that no turn claims. Undo leaves such files alone. */
export async function saveUnclaimed(reply: OnReply, file: OwnVersion): Promise<void> {
  await noteVersions(reply.chatId, { reply: reply.messageId, kind: 'unclaimed', files: [file] })
  await tellVersions(reply, { files: [file], kind: 'original' })
}

async function tellVersions({ chatId, messageId, sessionId }: OnReply, { files, kind, ...told }: Written): Promise<void> {
  const metadata = { createdAt: new Date(), id: newPartIn(chatId), messageId, sessionId }
  const data = {
    ...told,
    device: thisDevice(),
    files: files.slice(0, MOST_TOLD).map(({ real: _real, was: _was, ...file }) => file),
    ...(kind && { kind }),
  }
  unwrap(await ChatWrites.savePart({ type: 'data-fileVersions', data, metadata }, chatId))
}

/** Saves versions to the chat's last reply, as one part for each kind. Without `isTold`, only this computer notes them. */
export async function saveOnLastReply(chatId: ChatId, isTold: boolean, parts: readonly Written[]): Promise<void> {
  const sessionId = sessionOfChat(chatId)
  if (!sessionId) return
  const reply = unwrap(await ChatReads.transcript({ chatId, sessionId })).findLast(({ role }) => role === 'assistant')
  if (!reply) return
  for (const part of parts)
    if (part.files.length || part.moved?.length || part.trashed?.length)
      await saveVersions({ chatId, messageId: reply.id, sessionId }, part, isTold)
}
