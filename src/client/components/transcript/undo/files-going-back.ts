import { nameOf } from '../../../../shared/host-path.ts'

type Replied = { back: readonly { copy: string; file: string }[]; changedSince: readonly string[] }

/** What goes back with some replies, and the names of what stays, since it was changed after them. */
export function filesGoingBack(replies: readonly Replied[]) {
  const back = [...new Map(replies.flatMap((reply) => reply.back.map((each) => [each.file, each] as const))).values()]
  // To an earlier one of them, a file that a later one changed has changed since. It goes back all the same.
  const names = new Set(back.map(({ file }) => nameOf(file)))
  const since = new Set(replies.flatMap(({ changedSince }) => changedSince)).difference(names)
  return { back, since: [...since] }
}

type Undone = { refused: { name: string; reason: string }[]; restored: string[] }

/** Puts back what replies changed, one after the other. One that refuses holds up none of the others; where all do, the first tells why. */
export async function undoEach<Reply extends Replied>(
  replies: readonly Reply[],
  { reasonOf, undo }: { reasonOf: (cause: unknown) => string; undo: (reply: Reply) => Promise<Undone> },
): Promise<Undone> {
  const all: Undone = { refused: [], restored: [] }
  const failures: unknown[] = []
  for (const reply of replies) {
    try {
      const { refused, restored } = await undo(reply)
      all.refused.push(...refused)
      // A file that several of them changed goes back step by step.
      all.restored.push(...restored.filter((name) => !all.restored.includes(name)))
    } catch (cause) {
      failures.push(cause)
      const reason = reasonOf(cause) || 'It couldn’t be put back.'
      all.refused.push(...reply.back.map(({ file }) => ({ name: nameOf(file), reason })))
    }
  }
  if (failures.length && !all.restored.length) throw failures[0]
  return all
}
