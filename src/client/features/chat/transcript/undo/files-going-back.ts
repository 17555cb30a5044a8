import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { folderOf, nameOf } from '../../../../../shared/host-path.ts'
import { compareNames } from '../../../../../shared/name-order.ts'

/** `isGone`: there is nothing at that place. `isPart`: some of it stays, and `opens` is what the file held before the reply. */
export type GoesBack = {
  file: string
  to: string | null
  copy?: string
  isFolder?: boolean
  isGone?: boolean
  isPart?: boolean
  opens?: string
}
type Stays = { file?: string; name: string; reason: string; opens?: string }
type Replied = { back: readonly GoesBack[]; isUndone: boolean; stay: readonly Stays[] }

const PART_STAYS = 'Except for what has changed since'

/**
 * What an undo of the replies under one footer would restore, and what it would leave, grouped by reason. Takes the latest reply first. `isEarlier`
 * tells of what stays that it opens as it was earlier.
 */
export function filesGoingBack(replies: readonly Replied[]) {
  const back = whole(replies.flatMap((reply) => reply.back))
  // For an earlier reply, a file may look changed since only because a later reply changed it. It is restored all the same.
  const places = new Set(back.map(({ file }) => file))
  const parts = back.flatMap(({ file, isPart, opens }) => (isPart ? [{ file, name: nameOf(file), opens, reason: PART_STAYS }] : []))
  const stay = Map.groupBy(
    [...parts, ...replies.flatMap((reply) => reply.stay).filter(({ file = '' }) => !places.has(file))],
    ({ reason }) => reason,
  )
  return {
    back,
    isUndone: replies.length > 0 && replies.every(({ isUndone }) => isUndone),
    stay: Array.from(stay, ([reason, files]) => ({
      reason,
      files: Array.from(
        new Map(
          files.map(({ file, name, opens }) => [
            opens ?? file ?? name,
            { name, ...(opens !== undefined && { opens, isEarlier: opens !== file }) },
          ]),
        ).values(),
      ),
    })),
  }
}

function whole(all: readonly GoesBack[]): GoesBack[] {
  // If several replies changed a file, it returns to its state before the earliest one.
  const each = [...new Map(all.map((one) => [one.to === null || one.to === one.file ? one.file : `${one.file} ${one.to}`, one])).values()]
  const folders = Map.groupBy(each, ({ file }) => folderOf(file))
  return Array.from(folders.keys())
    .toSorted(compareNames)
    .flatMap((folder) => folders.get(folder)?.toSorted((one, other) => compareNames(one.file, other.file)) ?? [])
    .filter(({ file, isFolder, to }) => !(isFolder && to === null && folders.has(file))) // It is removed together with its content.
}

/** What the button says. If nothing can go back, that is the reason which all files share. */
export function undoDescription({ back, isUndone, stay }: ReturnType<typeof filesGoingBack>): string {
  if (isUndone) return 'Changes undone'
  if (back.length) return `Undo ${countedThings(back)}`
  return stay.length === 1 ? stay[0].reason : 'Can’t be undone'
}

/** "4 files". */
export function countedThings(back: readonly GoesBack[]): string {
  const folders = back.filter(({ isFolder }) => isFolder).length
  const things = folders === 0 ? 'file' : folders === back.length ? 'folder' : 'item'
  return `${formatNumber(back.length)} ${things}${back.length === 1 ? '' : 's'}`
}

type Undone = { refused: { name: string; reason: string }[]; removed?: string[]; restored: string[]; trashed: string[] }

/** Undoes the changes of several replies, one after the other. A failure doesn't stop the rest. If all fail, throws the first error. */
export async function undoEach<Reply extends Replied>(
  replies: readonly Reply[],
  { reasonOf, undo }: { reasonOf: (cause: unknown) => string; undo: (reply: Reply) => Promise<Undone> },
): Promise<Undone> {
  const all: Undone = { refused: [], restored: [], trashed: [] }
  const failures: unknown[] = []
  for (const reply of replies) {
    try {
      const { refused, removed, restored, trashed } = await undo(reply)
      all.refused.push(...refused)
      all.trashed.push(...trashed)
      if (removed) all.removed = [...(all.removed ?? []), ...removed]
      // Several replies may have changed the same file, which is then restored step by step.
      all.restored.push(...restored.filter((name) => !all.restored.includes(name)))
    } catch (cause) {
      failures.push(cause)
      const reason = reasonOf(cause) || 'It couldn’t be put back.'
      all.refused.push(...reply.back.map(({ file }) => ({ name: nameOf(file), reason })))
    }
  }
  if (failures.length && !all.restored.length && !all.trashed.length) throw failures[0]
  return all
}
