import { modelNameFromURI, readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { platformServices } from '../platform/services.ts'
import { getDefaultModelURI } from '../providers/default-model-preference.ts'
import { nativeSandboxOff } from '../shell/sandbox/wrap.ts'
import { noticesServices } from './services.ts'
import type { ListedNotice, NoticeMark, NoticesState } from './notice.ts'
import { ownNotices, type OwnNoticesFacts } from './own-notices.ts'
import { getNoticesStore } from './store.ts'

/** The service's notices about builds that can no longer update. The app shows its own instead. */
const STUCK_BUILD_PREFIX = 'stuck-build-'
const LAUNCHED_AT = Date.now() - Math.round(process.uptime() * 1000)

function currentFacts(): OwnNoticesFacts {
  const uri = getDefaultModelURI()
  return {
    ...noticesServices(),
    defaultModel: uri && { providerConfigId: readModelURI(uri)?.providerConfigId, name: modelNameFromURI(uri) ?? undefined },
    launchedAt: LAUNCHED_AT,
    sandboxOff: nativeSandboxOff(),
    version: platformServices().appVersion,
  }
}

/** Also returns notices that were dismissed or are over. */
const allNotices = (state: NoticesState, facts: OwnNoticesFacts) => [
  ...state.notices.filter(({ id }) => !id.startsWith(STUCK_BUILD_PREFIX)),
  ...ownNotices(state, facts),
]

/** The notices that the bell shows, newest first. */
export function listNotices(now = Date.now(), facts = currentFacts()): ListedNotice[] {
  const state = getNoticesStore().all()
  return allNotices(state, facts)
    .filter(({ endsAt, id }) => !state.marks[id]?.dismissedAt && !(endsAt && Date.parse(endsAt) <= now))
    .map((notice) => ({ ...notice, seen: state.marks[notice.id]?.seenAt !== undefined }))
    .toSorted((one, other) => Date.parse(other.publishedAt) - Date.parse(one.publishedAt))
}

/** How long it is remembered what was done with a notice that is no longer there. */
const FORGET_AFTER_MS = 183 * 24 * 3600 * 1000

/** Notes what was done with these notices. */
export function mark(ids: readonly string[], key: NoticeMark, now = Date.now(), facts = currentFacts()): void {
  const state = getNoticesStore().all()
  // A notice that is still there would otherwise return.
  const workspaces = [facts.workspaceId, ...Object.keys(state.signedOut)]
  const there = new Set(workspaces.flatMap((workspaceId) => allNotices(state, { ...facts, workspaceId }).map(({ id }) => id)))
  const kept = Object.entries(state.marks).filter(
    ([id, marks]) => there.has(id) || Object.values(marks).some((time) => time !== undefined && time > now - FORGET_AFTER_MS),
  )
  const marks = Object.fromEntries(kept)
  for (const id of ids) marks[id] = { ...marks[id], [key]: now }
  getNoticesStore().set('marks', marks)
}

let toastedThisLaunch = false

/** Whether a window may show that notice as a toast now. Each notice is shown once, and only one per launch unless it is critical. */
export function claimNoticeToast(id: string, listed = listNotices()): boolean {
  const notice = listed.find((one) => one.id === id)
  const marks = getNoticesStore().get('marks')[id]
  if (!notice || notice.severity === 'info' || marks?.toastedAt || marks?.dismissedAt) return false
  if (toastedThisLaunch && notice.severity !== 'critical') return false
  toastedThisLaunch = true
  mark([id], 'toastedAt')
  return true
}

/** What a report about a condition found by the app contains. */
export function describeCondition(condition: 'sandbox-off'): { fingerprint: string; lines: string[] } {
  const reason = nativeSandboxOff() ?? 'none'
  return {
    fingerprint: `condition:${condition}:${reason}`,
    lines: [
      `sandboxOff: ${reason}`,
      `runProgramsWithoutSandbox: ${noticesServices().allowsProgramsWithoutSandbox}`,
      ...(process.platform === 'linux' ? [`appImage: ${process.env.APPIMAGE !== undefined}`] : []),
    ],
  }
}
