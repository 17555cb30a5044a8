import type { Guest, GuestState } from '@tesselwick/desktop/types/guests.ts'
import type { NavigationSnapshot } from './classify-commit.ts'
import type { HistoryRecording } from './record-history.ts'

/** Has everything that a page goes through written down. What is answered hears which load only brings back what was there. */
export function followGuest({ noteRestored, recordHistory }: HistoryRecording, { guest, targetId }: { guest: Guest; targetId: string }) {
  let personInputAt: number | undefined
  const recorder = recordHistory({ targetId, personInputAt: () => personInputAt })
  let told: Pick<GuestState, 'icons' | 'title'> = { icons: [], title: '' }
  /** Reading the history takes a moment, and what happens meanwhile comes after it. */
  let queue = Promise.resolve()
  const inTurn = (tell: (history: NavigationSnapshot) => void) => {
    // A page that went has no history.
    queue = queue.then(async () => tell(await historyOf(guest))).catch(() => {})
  }

  function describe({ address, icons, title }: GuestState) {
    told = { icons, title }
    recorder.title(title, !isAddress(title, address))
    if (icons[0]) recorder.favicon(icons[0])
  }

  guest.on('input', ({ at, kind }) => {
    if (kind !== 'wheel') personInputAt = at
  })
  guest.on('started', ({ address }) => void (queue = queue.then(() => recorder.start(address))))
  guest.on('navigated', ({ address: url, isWithinPage, status }) =>
    inTurn((after) => {
      if (isWithinPage) recorder.commitSameDocument({ after, url })
      else recorder.commit({ after, status, url })
    }),
  )
  guest.on('failed', ({ address, code, isMainFrame }) => {
    if (!isMainFrame || code === GIVEN_UP) return
    inTurn((history) => {
      recorder.failed(address)
      recorder.settle(history)
    })
  })
  // A page that has just come still bears the title of the one before.
  guest.on('changed', (state) => {
    if (state.title !== told.title || state.icons[0] !== told.icons[0]) queue = queue.then(() => describe(state))
  })
  guest.on('finished', () => {
    queue = queue.then(() => {
      describe(guest.state())
      recorder.stoppedLoading()
    })
  })
  return { restoring: (address: string) => noteRestored(targetId, address) }
}

/** The browser's number for a load that was stopped, or gave way to another. */
const GIVEN_UP = -3

async function historyOf(guest: Guest): Promise<NavigationSnapshot> {
  const { entries, index } = await guest.history()
  return { index, length: entries.length, urls: entries.map(({ address }) => address) }
}

/** The browser calls a page without a title by its address. */
const isAddress = (title: string, address: string) => bare(title) === bare(address)
const bare = (text: string) => text.replace(/^[a-z]+:\/\/(?:www\.)?/i, '').replace(/\/$/, '')
