import { folderOf, nameOf } from '../../../../shared/host-path.ts'

type GoesBack = { file: string; to: string | null; copy?: string; isFolder?: boolean }
type Stays = { name: string; reason: string }
type Replied = { back: readonly GoesBack[]; isUndone: boolean; stay: readonly Stays[] }

/** What goes back with the replies under one footer, the last one first, and what stays, by the reason. */
export function filesGoingBack(replies: readonly Replied[]) {
  const all = replies.flatMap(({ back }) => back)
  // What an earlier one of them found is what a file goes back to.
  const each = [...new Map(all.map((one) => [one.to === null || one.to === one.file ? one.file : `${one.file} ${one.to}`, one])).values()]
  const folders = new Set(each.map(({ file }) => folderOf(file)))
  // A new folder goes with what lies in it.
  const back = each.filter(({ file, isFolder, to }) => !(isFolder && to === null && folders.has(file)))
  // To an earlier one, a file that a later one changed may have changed since. It goes back all the same.
  const names = new Set(back.map(({ file }) => nameOf(file)))
  const stay = Map.groupBy(
    replies.flatMap((reply) => reply.stay).filter(({ name }) => !names.has(name)),
    ({ reason }) => reason,
  )
  return {
    back,
    isUndone: replies.length > 0 && replies.every(({ isUndone }) => isUndone),
    stay: Array.from(stay, ([reason, files]) => ({ reason, names: [...new Set(files.map(({ name }) => name))] })),
  }
}

export function undoWords({ back, isUndone }: Pick<ReturnType<typeof filesGoingBack>, 'back' | 'isUndone'>): string {
  if (isUndone) return 'Changes undone'
  if (!back.length) return 'Undo changes'
  const folders = back.filter(({ isFolder }) => isFolder).length
  const things = folders === 0 ? 'file' : folders === back.length ? 'folder' : 'item'
  return `Undo ${back.length.toLocaleString('en-US')} ${things}${back.length === 1 ? '' : 's'}`
}

type Undone = { refused: { name: string; reason: string }[]; restored: string[]; trashed: string[] }

/** Puts back what replies changed, one after the other. One that refuses holds up none of the others; where all do, the first tells why. */
export async function undoEach<Reply extends Replied>(
  replies: readonly Reply[],
  { reasonOf, undo }: { reasonOf: (cause: unknown) => string; undo: (reply: Reply) => Promise<Undone> },
): Promise<Undone> {
  const all: Undone = { refused: [], restored: [], trashed: [] }
  const failures: unknown[] = []
  for (const reply of replies) {
    try {
      const { refused, restored, trashed } = await undo(reply)
      all.refused.push(...refused)
      all.trashed.push(...trashed)
      // A file that several of them changed goes back step by step.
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
