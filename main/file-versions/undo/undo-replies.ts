import { existsSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { awayMounts, mountOf } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { keptElsewhere } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { forgetOriginals } from '../../shell/changes/forget-originals.ts'
import { watchRepositories } from '../../shell/commands/git/made-repositories.ts'
import { topsOf } from '../../shell/commands/git/places-in-journal.ts'
import { notingInstructions } from '../../shell/file-system/standing-instructions.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { noteVersions, notedVersions, type StepBack } from '../noted-versions.ts'
import { closedToAgents, readerOfChat } from '../read-by-rules.ts'
import { openChat, RestoreRefusal } from '../restore.ts'
import { changesUndone, repliesWithoutRoom, saveLateChanges } from '../save-changes.ts'
import { trimVersions, versionsFoldersIn } from '../trim-versions.ts'
import { leftToUndo } from './left-to-undo.ts'
import { notesOf, type ReplyNotes } from './notes-of-chat.ts'
import { UNKNOWN_CHANGE, WHY_IT_STAYS, WHY_LOST } from './stays-words.ts'
import { carryOut, type UndoneReply } from './carry-out.ts'
import { type Back, type Staying, whatGoesBack } from './what-goes-back.ts'

// How the changes of a reply are undone:
// 1. When its turn ended, `../turn-end/` noted what that takes. `notesOf` reads it, without what earlier undos have done.
// 2. `stepsOfReplies` goes back through all replies in a picture of the disk, so each thing is found wherever it is by now.
// 3. `whatGoesBack` decides what goes back and what stays, and why; `contentBefore` what a file gets.
// 4. The window shows this (`undoableReplies`). When the person presses Undo (`undoReplyFiles`), it is worked out afresh.
// 5. `carryOut` moves things to where they were, writes what they held, and then puts what is new into the trash.
// 6. `leftToUndo` tells what there still is to undo of all replies, which is noted for the next time.
// What others have written is never lost: it stays in the file, or the file stays as it is.

/**
 * `isGone`: there is nothing at that place. `isPart`: what others have changed since stays as it is, and `opens` is the path of what the file held
 * before the reply.
 */
type GoesBack = { file: string; to: string | null; copy?: string; isFolder?: boolean; isGone?: boolean; isPart?: boolean; opens?: string }

/**
 * `file` is where it is, if that is known. `opens` is the path of what the file held before the reply, or else as the reply had left it, or of the
 * file itself.
 */
type Stay = { file?: string; name: string; reason: string; opens?: string }

/** A reply that changed files, and what Undo would do with them. */
type UndoableReply = {
  messageId: MessageId
  /** `to` is where the file goes, null for the trash. `copy` holds the content that it gets. */
  back: GoesBack[]
  /** What stays as it is, and why, in words for the person. */
  stay: Stay[]
  isUndone: boolean
}

/** The replies that changed files on this computer, the oldest first. */
export async function undoableReplies(chatId: ChatId): Promise<UndoableReply[]> {
  const running = await saveLateChanges(chatId)
  const { all, notes } = await look(chatId)
  const noted = await notedVersions(chatId)
  const versions = new Map(noted.flatMap(({ files }) => files.map(({ copy, was }) => [was?.copy, copy])))
  const copyOf = (original: string | undefined) => (original === undefined ? undefined : (versions.get(original) ?? original))
  const handedOver = new Map(
    noted.flatMap(({ files, kind, reply }) => (kind === 'reply' ? files.map(({ copy, real }) => [`${reply} ${real}`, copy]) : [])),
  )
  const earlierOf = (reply: string, row: StepBack | undefined) => {
    const found = row?.before?.at(-1)?.was ?? row?.was
    const copy = copyOf(found?.copy) ?? (row?.to === undefined ? handedOver.get(`${reply} ${row?.leftAt ?? row?.at}`) : undefined)
    return copy !== undefined && existsSync(copy) ? copy : undefined
  }
  const full = new Set<string>(repliesWithoutRoom(chatId))
  // Programs that outlive a reply can change more after another was undone.
  const replies = Map.groupBy(all, ({ reply }) => reply)
  for (const reply of full) replies.getOrInsert(reply, [])
  return Array.from(replies, ([reply, parts]) => {
    const programs = running.get(reply) ?? []
    const lost = notes.flatMap((note) => (note.reply === reply ? note.lost : []))
    return {
      messageId: StoreId.MessageSchema.parse(reply),
      back: parts.flatMap(({ back }) =>
        back.map(({ content, file, isFolder, isGone, row, to }) => ({
          file,
          to,
          copy: copyOf(content?.was.copy),
          isFolder,
          isGone,
          ...(content?.isPart && { isPart: true, opens: earlierOf(reply, row) }),
        })),
      ),
      stay: [
        ...parts.flatMap(({ stay }) => stay.map((each) => toStay(each, earlierOf(reply, each.row)))),
        ...lost.map(({ at, why }) => ({ name: path.basename(at) || 'Other files', reason: WHY_LOST[why] ?? UNKNOWN_CHANGE })),
        ...programs.map((name) => ({ name, reason: 'Still running, and may change more' })),
        ...(full.has(reply) ? [{ name: 'What this reply changed', reason: 'The disk is full' }] : []),
      ],
      isUndone: parts.every(({ isUndone }) => isUndone) && !programs.length && !lost.length && !full.has(reply),
    }
  })
}

function toStay({ file, isThere, row, why }: Staying, copy: string | undefined): Stay {
  const opens = why !== 'already' && copy !== undefined ? copy : isThere ? file : undefined
  const isMissing = !isThere && (why === 'moved' || why === 'no copy')
  const reason = (why === 'no copy' && WHY_LOST[row?.was?.lost ?? '']) || WHY_IT_STAYS[isMissing && isDiskAway(file, row) ? 'away' : why]
  return { file, name: path.basename(file), reason, opens }
}

/** Which disks were there earlier isn't known after a restart. Then only the place of an original tells. */
function isDiskAway(file: string, row: StepBack | undefined): boolean {
  const store = keptElsewhere(row?.was?.copy ?? '')
  return mountOf(file, awayMounts()) !== undefined || (store !== undefined && !existsSync(path.resolve(store, '../..')))
}

async function look(chatId: ChatId) {
  const notes = await notesOf(chatId)
  let reader: ReturnType<typeof readerOfChat> | undefined
  const read = async (file: string) => (await (reader ??= readerOfChat({ chatId })))(file)
  return { notes, ...(await whatGoesBack(notes, { isNever: await closedToAgents({ chatId }), read })) }
}

const underWay = new Map<ChatId, { settled: ReadonlySet<Back>; all: number }>()
/** The progress of a running undo; null while there is none. */
export function undoProgress(chatId: ChatId): { done: number; all: number } | null {
  const { all, settled } = underWay.get(chatId) ?? {}
  return settled && all !== undefined ? { done: settled.size, all } : null
}

type ReplyToUndo = { chatId: ChatId; messageId: MessageId }

/** Undoes what a reply changed. Each file can be brought forward again from its versions. A file that fails doesn't hold up the others. */
export const undoReplyFiles = ({ chatId, messageId }: ReplyToUndo): Promise<UndoneReply> =>
  inTurn(`restore ${chatId}`, async () => {
    await saveLateChanges(chatId)
    const undone: UndoneReply = { restored: [], trashed: [], refused: [] }
    const parts = (await look(chatId)).all.filter(({ back, reply }) => reply === messageId && back.length).length
    for (let part = 0; part < parts; part++) {
      const { all, notes, steps } = await look(chatId)
      const undo = all.findLast(({ back, reply }) => reply === messageId && back.length)
      if (!undo) break
      const setStartersAside = await watchMadeRepositories(chatId, notes, undo.back)
      try {
        const settled = new Set<Back>()
        underWay.set(chatId, { settled, all: undo.back.length })
        // What comes back into the instructions may be an agent's text, though it was elsewhere when the agent wrote it.
        const chat = await openChat(chatId)
        const done = await notingInstructions([getWorkspaceConfig().rootDir], () => carryOut(chat, { ...undo, settled, undone }))
        // If nothing came back, the reply isn't undone.
        if (done.length) {
          const now = leftToUndo(notes, steps, undo.index, done)
          await noteVersions(chatId, { reply: messageId, kind: 'undone', now })
          // Thousands can take a while.
          void forgetOriginals(unneeded(notes, now)).catch(captureFor('file-versions'))
        }
      } finally {
        setStartersAside?.()
        changesUndone(chatId)
        underWay.delete(chatId)
      }
    }
    await trimVersions(versionsFoldersIn(workDir(chatId)))
    const [first] = undone.refused
    if (first && !undone.restored.length && !undone.trashed.length) throw new RestoreRefusal(first.reason)
    return undone
  })

/** The originals that nobody needs any more to undo a reply. What a turn has left can be another turn's original. */
function unneeded(before: readonly ReplyNotes[], now: readonly ReplyNotes[]): string[] {
  const changesOf = (replies: readonly ReplyNotes[]) =>
    replies
      .flatMap(({ steps, units }) => [...steps, ...units.flatMap((unit) => unit.steps)])
      .flatMap((step) => [step, ...(step.before ?? [])])
  const needed = new Set(changesOf(now).flatMap(({ left, was }) => [left?.copy, was?.copy]))
  return changesOf(before).flatMap(({ was }) => (was?.copy === undefined || needed.has(was.copy) ? [] : was.copy))
}

/**
 * A repository that agents have made is checked when it comes back, as after the command that made it. A single file can complete it. The
 * person's own are as they were.
 */
async function watchMadeRepositories(chatId: ChatId, notes: readonly ReplyNotes[], back: readonly Back[]) {
  const made = notes.flatMap(({ steps }) => steps.flatMap(({ at, to }) => (to === undefined && at !== undefined ? [at] : [])))
  const tops = new Set(back.flatMap(({ to }) => (to === null ? [] : topsOf(to))))
  if (!made.length || !(tops.size || back.some(({ isFolder, to, unit }) => unit || (isFolder && to !== null)))) return undefined
  const setAside = watchRepositories(await sessionLayout({ chatId }), Array.from(tops))
  return () =>
    setAside((top) => {
      const isBare = !existsSync(path.join(top, '.git'))
      return made.some((place) => isAtOrIn(place, top) || (isBare && topsOf(place).includes(top)))
    })
}
