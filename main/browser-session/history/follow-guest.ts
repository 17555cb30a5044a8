import type { Guest, GuestState } from '@tesselwick/desktop/types/guests.ts'
import { withoutPageEditParam } from '../../../src/shared/browser/page-edit-address.ts'
import { ABORTED_LOAD } from '../../../src/shared/browser/targets.ts'
import type { GuestWatcher } from '../../guests/guest-binders.ts'
import type { GuestEntry } from '../../guests/guest-entry.ts'
import type { NavigationSnapshot } from './classify-commit.ts'
import type { HistoryRecording } from './record-history.ts'

type FollowedGuest = { entry: Pick<GuestEntry, 'lastAgentCommandAt' | 'targetId'>; guest: Guest }

/**
 * Records each page visit. Call the returned `restoring` before a load that only restores an earlier page, so that it isn't counted as a
 * new visit.
 */
export function followGuest(
  { noteRestored, recordHistory }: HistoryRecording,
  { entry, guest }: FollowedGuest,
): Pick<Required<GuestWatcher>, 'restoring'> {
  const { targetId } = entry
  let personInputAt = 0
  const recorder = recordHistory({ targetId, agentCommandAt: () => entry.lastAgentCommandAt, personInputAt: () => personInputAt })
  /** Reading the back and forward list takes a moment. Later events wait for it. */
  let queue = Promise.resolve()
  const inTurn = (tell: () => Promise<void> | void) => void (queue = queue.then(tell))

  let here = ''
  let documentAddress = ''
  let title = ''
  /** Until a page has loaded, its title may still be that of the previous one. */
  function describe(state: GuestState, hasLoaded: boolean) {
    const now = withoutPageEditParam(state.title)
    if (withoutPlace(withoutPageEditParam(state.address)) !== withoutPlace(here) || (!hasLoaded && now === title)) return
    title = now
    // For a document without a title, the browser reports its address as the title.
    const isOwn = ![documentAddress, here].some((address) => bare(address) === bare(now))
    const [icon] = state.icons
    inTurn(() => {
      recorder.title(now, isOwn)
      if (icon) recorder.favicon(icon)
    })
  }

  guest.on('input', ({ at, kind }) => {
    if (kind !== 'wheel') personInputAt = at
  })
  guest.on('started', ({ address }) => inTurn(() => recorder.start(withoutPageEditParam(address))))
  guest.on('navigated', ({ address, isWithinPage, status }) => {
    const history = historyOf(guest)
    const url = withoutPageEditParam(address)
    here = url
    if (!isWithinPage) documentAddress = url
    inTurn(async () => {
      const after = await history
      if (!after) return
      if (isWithinPage) recorder.commitSameDocument({ after, url })
      else recorder.commit({ after, status, url })
    })
    describe(guest.state(), false)
  })
  guest.on('changed', (state) => describe(state, false))
  guest.on('finished', () => {
    describe(guest.state(), true)
    inTurn(() => recorder.stoppedLoading())
  })
  guest.on('failed', ({ address, code, isMainFrame }) => {
    if (!isMainFrame || code === ABORTED_LOAD) return
    const history = historyOf(guest)
    here = ''
    inTurn(async () => {
      recorder.failed(address)
      const now = await history
      if (now) recorder.settle(now)
    })
  })
  return { restoring: (address: string) => noteRestored(targetId, address) }
}

/** The page's history. A page that is being edited counts as its file. Undefined if the page has gone. */
async function historyOf(guest: Guest): Promise<NavigationSnapshot | undefined> {
  try {
    const { entries, index } = await guest.history()
    return { index, length: entries.length, urls: entries.map(({ address }) => withoutPageEditParam(address)) }
  } catch {
    return undefined
  }
}

const withoutPlace = (address: string) => address.split('#', 1)[0]

const bare = (text: string) => text.replace(/^[a-z]+:\/\/(?:www\.)?/i, '').replace(/\/$/, '')
