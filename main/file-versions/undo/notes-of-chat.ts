import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type Noted, notedVersions, type OwnVersion, type StepBack, stretchOf, type TurnPlaces, type Unit } from '../noted-versions.ts'
import { versionRecords } from '../version-records.ts'

/** What is left to undo of a reply. `at` is when that was so, in milliseconds. */
export type ReplyNotes = {
  reply: string
  at: number
  steps: StepBack[]
  units: Unit[]
  lost: NonNullable<TurnPlaces['lost']>
  isUndone: boolean
}

/** This computer's notes of what a chat's replies did, oldest first. For replies of older builds there are only the chat's own records. */
export async function notesOf(chatId: ChatId): Promise<ReplyNotes[]> {
  const all = await notedVersions(chatId)
  // More can have been read of a turn's journal since. It happened when the turn did.
  let left = new Map<string | number, ReplyNotes>()
  for (const [index, note] of all.entries()) {
    const { at = 0, kind, lost = [], now, reply, units = [] } = note
    if (now) left = new Map(now.map((each, number) => [`${index} ${number}`, each]))
    else if (kind === 'original')
      left.set(stretchOf(note) ?? index, { reply, at, steps: note.steps ?? earlierSteps(note, all), units, lost, isUndone: false })
    else if (kind === 'undone')
      for (const each of left.values()) if (each.reply === reply) Object.assign(each, { steps: [], units: [], isUndone: true })
  }
  const noted = new Set(all.map(({ reply }) => reply))
  const records = (await versionRecords(chatId)).filter(({ device, messageId }) => device === thisDevice() && !noted.has(messageId))
  const recorded = Array.from(
    Map.groupBy(records, ({ messageId }) => messageId),
    ([reply, own]): ReplyNotes => {
      const [handedOver, files] = ['reply', 'original'].map((wanted) =>
        own.filter(({ kind }) => kind === wanted).map((each) => ({ ...each, hostPath: each.file })),
      )
      return { reply, at: Number(own[0].at), steps: files.map((file) => stepOf(file, handedOver)), units: [], lost: [], isUndone: false }
    },
  )
  return [...recorded, ...left.values()]
}

/** What earlier builds noted of a turn, in today's form. What may have been somebody else's doing is never undone. */
function earlierSteps({ files, made = [], moved = [], permitted = [], reply }: Noted, all: readonly Noted[]): StepBack[] {
  const isSure = ({ isUnsure }: { isUnsure?: boolean | undefined }) => !isUnsure
  const handedOver = all.flatMap((note) => (note.kind === 'reply' && note.reply === reply ? note.files : []))
  const moves = moved.filter(isSure).map(({ from, id, isRemoved, to }) => ({ at: to, id, to: from, ...(isRemoved && { isRemoved }) }))
  const arrived = new Map(moves.map((move) => [move.at, move]))
  const contents = files.filter(isSure).map((file): StepBack => {
    const step = stepOf(file, handedOver)
    const other = step.at === undefined ? undefined : arrived.get(step.at)
    // If the turn has put something else in its place, it is gone.
    return other && other.to !== step.to ? { ...step, at: undefined } : { ...step, ...other }
  })
  const changed = new Set(contents.map(({ at }) => at))
  return [
    ...made
      .filter(isSure)
      .map(({ id, left, real }) => ({ at: real, id, ...(left === null ? { isFolder: true } : { left: { hash: left } }) })),
    ...moves.filter(({ at }) => !changed.has(at)),
    ...contents,
    ...permitted.map(({ found, real }) => ({ at: real, to: real, was: { mode: found } })),
  ]
}

/** How a turn left a file that its reply handed over: as that version. */
function stepOf(file: OwnVersion, handedOver: readonly Pick<OwnVersion, 'hash' | 'hostPath'>[]): StepBack {
  const { copy, found, hostPath, leftCopy, real = hostPath, size, was = { mode: 0o644 } } = file
  const hash = file.left === undefined ? handedOver.findLast((each) => each.hostPath === hostPath)?.hash : file.left
  return {
    ...(hash !== null && { at: real, left: { hash, ...(leftCopy !== undefined && { copy: leftCopy }) } }),
    to: found ?? real,
    was: { ...was, size, ...(copy !== undefined && { copy }) },
  }
}
