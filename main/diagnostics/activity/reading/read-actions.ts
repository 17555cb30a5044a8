import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { openedActionLog } from '../action-log.ts'
import { history, wholeHistory } from './history.ts'
import { permissions } from './permission-answers.ts'

type Span = { since: number; until: number }

/** Where the next page begins: at that time, after skipping the actions already read. */
export type ActionsPlace = { until: number; skip: number }
type ActionsPage = {
  /** Newest first. */
  actions: PersonAction[]
  /** Whether there are older ones. */
  more: boolean
  /** Pass this to read the next page. That takes no longer than this one, however far back it is. */
  next?: ActionsPlace
}

const timeOf = ({ at }: PersonAction) => Date.parse(at)
const newestFirst = (one: PersonAction, other: PersonAction) => timeOf(other) - timeOf(one)

/**
 * Everything that the person did from `since` to `until`, inclusive, oldest first. With `workspace`, leaves out what the log has of others.
 * The other sources only have what happened in the open workspace.
 */
export async function readActions({ since, until, workspace }: Span & { workspace?: string }): Promise<PersonAction[]> {
  const [logged, opened, answered] = await Promise.all([
    openedActionLog()?.read({ since, until }) ?? [],
    wholeHistory({ since, until }),
    permissions({ since, until }),
  ])
  const ofWorkspace = workspace === undefined ? logged : logged.filter((action) => action.workspace === workspace)
  return [...ofWorkspace.toReversed(), ...opened, ...answered].toSorted(newestFirst).toReversed()
}

/** A page of the person's actions, newest first. Each of the three sources is read only as far as the page needs. */
export async function readActionsNewestFirst({ limit, since, skip, until }: Span & { limit: number; skip: number }): Promise<ActionsPage> {
  const reach = skip + limit
  const [logged, answered] = await Promise.all([
    openedActionLog()?.newestFirst({ limit: reach, since, skip: 0, until }) ?? { actions: [], more: false },
    permissions({ limit: reach + 1, since, until }),
  ])
  const merged = [...logged.actions, ...history({ limit: reach + 1, since, until }), ...answered].toSorted(newestFirst)
  const more = logged.more || merged.length > reach
  const last = merged.slice(0, reach).at(-1)
  if (!more || !last) return { actions: merged.slice(skip, reach), more }
  const ofItsMoment = merged.slice(0, reach).filter(({ at }) => at === last.at).length
  return { actions: merged.slice(skip, reach), more, next: { until: timeOf(last), skip: ofItsMoment } }
}
