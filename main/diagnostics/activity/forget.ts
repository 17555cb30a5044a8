import { PersonActionSchema, type LoggedAction, type PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { clearOwnActivity, countOwnActivity, removeOwnActivity } from '@tesselwick/workspace/lib/activity/requests/clear-activity.ts'
import type { HistoryOpening } from '../../../src/shared/browser/history.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openedActionLog } from './action-log.ts'
import { HISTORY_REPEAT_MS, wholeHistory } from './reading/history.ts'

/** Something stayed that should have gone. The message says what, for the person. */
export class NotForgottenError extends Error {
  override name = 'NotForgottenError'
}

let cleared = 0
publisher.subscribe('activity.cleared', () => {
  cleared++
})
export const timesCleared = (): number => cleared

type Chosen = { since?: number; actions: boolean; requests: boolean }

/** How much there is to clear from `since` on. What the person answered on cards is what chats may use: it isn't cleared from here. */
export async function countActivity(since?: number): Promise<{ actions: number; requests: number }> {
  const [logged, opened, requests] = await Promise.all([
    openedActionLog()?.count(since) ?? 0,
    wholeHistory({ since: since ?? 0, until: Date.now() }),
    countOwnActivity(since),
  ])
  return { actions: logged + opened.length, requests }
}

/**
 * Forgets what the person did, this computer's requests, or both, from `since` on or wholly. What they opened and downloaded is the
 * browser's to keep, so the recent files and the suggested addresses go with it. A part that fails doesn't keep the others.
 */
export async function clearActivity({ actions, requests, since }: Chosen): Promise<void> {
  const { downloads, openings } = getWorkspaceConfig()
  const failures: { what: string; cause: unknown }[] = []
  async function attempt(what: string, clear: () => unknown) {
    try {
      await clear()
    } catch (cause) {
      failures.push({ what, cause })
    }
  }
  if (actions) {
    await attempt('activity', () => openedActionLog()?.clear(since))
    await attempt('history', () => openings?.clear(since))
    await attempt('downloads', () => {
      const ended = downloads?.downloadsBetween({ since: since ?? 0, until: Infinity }) ?? []
      downloads?.removeDownloadsAt(ended.map((download) => ({ path: download.path, ...spanOf(download, 0) })))
    })
  }
  if (requests)
    await attempt('AI requests', async () => {
      if (!(await clearOwnActivity(since)).isWhole) throw new Error('Not every month could be written anew')
    })
  publisher.publish('activity.cleared', null)
  if (!failures.length) return
  const whats = failures.map(({ what }) => what).join(', ')
  throw new NotForgottenError(`Some of this couldn’t be cleared and is still here: ${whats}.`, {
    cause: new AggregateError(failures.map(({ cause }) => cause)),
  })
}

/**
 * Forgets single rows, as they were read. An answer on a card stays, since it is what a chat may use. Answers how many of the requests
 * stayed: those of other computers.
 */
export async function removeActivityEntries(given: { actions: readonly unknown[]; requests: readonly string[] }) {
  const { downloads, openings } = getWorkspaceConfig()
  const logged: LoggedAction[] = []
  const opened: HistoryOpening[] = []
  const downloaded: { path: string; since: number; at: number }[] = []
  for (const action of given.actions) {
    const read = PersonActionSchema.safeParse(action).data
    if (!read) continue
    switch (read.kind) {
      case 'permission':
        break
      case 'page':
        opened.push({ kind: 'page', url: read.url, ...spanOf(read) })
        break
      case 'file':
      case 'open-with':
        opened.push({ kind: read.kind, path: read.path, ...('app' in read && { app: read.app }), ...spanOf(read) })
        break
      case 'download':
        downloaded.push({ path: read.path, ...spanOf(read, 0) })
        break
      default:
        logged.push(read)
    }
  }
  openedActionLog()?.remove(logged)
  if (opened.length) openings?.removeOpenings(opened)
  if (downloaded.length) downloads?.removeDownloadsAt(downloaded)
  const { removed } = await removeOwnActivity(given.requests)
  return { requestsKept: given.requests.length - removed }
}

/** One row stands for the repeats just before it, too. */
function spanOf({ at: when }: Pick<PersonAction, 'at'>, repeatsMs = HISTORY_REPEAT_MS - 1) {
  const at = Date.parse(when)
  return { at, since: at - repeatsMs }
}
