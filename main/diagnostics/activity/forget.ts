import { PersonActionSchema, type LoggedAction, type PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { clearOwnActivity, countOwnActivity, removeOwnActivity } from '@tesselwick/workspace/lib/activity/requests/clear-activity.ts'
import type { HistoryOpening } from '../../../src/shared/browser/history.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openedActionLog } from './action-log.ts'
import { HISTORY_REPEAT_MS, wholeHistory } from './reading/history.ts'

/** Some of the data couldn't be deleted. The message tells the person what. */
export class NotForgottenError extends Error {
  override name = 'NotForgottenError'
}

let cleared = 0
publisher.subscribe('activity.cleared', () => {
  cleared++
})
export const timesCleared = (): number => cleared

type Chosen = { since?: number; actions: boolean; requests: boolean }

/** How much there is to clear from `since` on. The person's answers on cards aren't included, since they are what chats may use. */
export async function countActivity(since?: number): Promise<{ actions: number; requests: number }> {
  const [logged, opened, requests] = await Promise.all([
    openedActionLog()?.count(since) ?? 0,
    wholeHistory({ since: since ?? 0, until: Date.now() }),
    countOwnActivity(since),
  ])
  return { actions: logged + opened.length, requests }
}

/**
 * Deletes the person's actions, this computer's requests, or both, from `since` on or entirely. The browser stores what the person opened
 * and downloaded, so recent files and suggested addresses are deleted too. If one part fails, the others are still deleted.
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
 * Deletes single rows, passed as they were read. Answers on cards stay, since they are what chats may use. Returns how many of the requests
 * stayed because other computers made them.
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

/** A row also stands for the repeats just before it. */
function spanOf({ at: when }: Pick<PersonAction, 'at'>, repeatsMs = HISTORY_REPEAT_MS - 1) {
  const at = Date.parse(when)
  return { at, since: at - repeatsMs }
}
