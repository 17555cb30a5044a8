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
