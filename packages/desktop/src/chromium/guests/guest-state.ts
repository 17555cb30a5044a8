import type { ElementNews, GuestPageNews } from '../../page/guest-news.ts'
import type { GuestState } from '../../types/guests.ts'
import type { GuestPart, HeldGuest } from './held-guest.ts'

/** A load that was given up for the next one, by the person or by the page is no failure. */
const ABORTED = -3

const BEGINNING: GuestState = {
  address: '',
  title: '',
  icons: [],
  isLoading: false,
  stage: 'idle',
  canGoBack: false,
  canGoForward: false,
  isAudible: false,
  isMuted: false,
  isFullScreen: false,
  hasFocus: false,
  isCrashed: false,
}

/** Draws together what the browser, the page's element and our script in it tell of a page's loads. */
export function trackGuest(one: HeldGuest) {
  const { session, news, targetId } = one
  let state = BEGINNING
  /** A document that is there, while its HTTP status is still to come. */
  let committed: string | undefined
  /** Whether the list of visited pages still begins with the page that the guest began with. */
  let isFresh = true

  function change(part: Partial<GuestState>) {
    const isSame = (Object.keys(part) as (keyof GuestState)[]).every((key) => JSON.stringify(part[key]) === JSON.stringify(state[key]))
    if (isSame) return
    state = { ...state, ...part }
    news.publish('changed', state)
  }
  async function lookAtHistory() {
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
    change({ canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 })
  }
  const historyMoved = () => void lookAtHistory().catch(() => {}) // It is gone.

  function arrive(status: number) {
    if (committed === undefined) return
    const address = committed
    committed = undefined
    if (isFresh) session.tell('Page.resetNavigationHistory')
    isFresh &&= address.startsWith('about:blank')
    historyMoved()
    news.publish('navigated', { address, status, isWithinPage: false })
  }

  function hearDocuments({ session: from, targetId: root }: GuestPart) {
    from.on('Page.frameNavigated', ({ frame }) => {
      const parent = frame.parentId ?? (root === targetId ? undefined : 'parent')
      news.publish('document', { frame: frame.id, ...(parent && { parent }), address: frame.url })
    })
  }

  session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
    if (frameId !== targetId || /^(?:sameDocument|historySameDocument)$/.test(navigationType)) return
    change({ isLoading: true, stage: 'waiting' })
    news.publish('started', { address: url })
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    arrive(0)
    const address = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '')
    change({ address, title: '', icons: [], isFullScreen: false, isCrashed: false, ...(state.isLoading && { stage: 'committed' }) })
    if (frame.unreachableUrl) historyMoved()
    else committed = address
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== targetId) return
    arrive(0)
    change({ address: url })
    historyMoved()
    news.publish('navigated', { address: url, status: 0, isWithinPage: true })
  })
  session.on('Page.domContentEventFired', () => {
    arrive(0)
    if (state.stage === 'committed') change({ stage: 'ready' })
    news.publish('ready', undefined)
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== targetId || !state.isLoading) return
    arrive(0)
    change({ isLoading: false, stage: 'idle' })
    news.publish('finished', undefined)
  })
  session.on('Page.javascriptDialogOpening', ({ type: kind, message, defaultPrompt }) =>
    change({ dialog: { kind, message, text: defaultPrompt ?? '' } }),
  )
  session.on('Page.javascriptDialogClosed', () => change({ dialog: undefined }))

  return {
    state: () => state,
    change,
    hearDocuments,
    hearPage(said: GuestPageNews) {
      if (said.kind === 'document') arrive(said.status)
      if (said.kind === 'title') change({ title: said.title, icons: said.icons })
      if (said.kind === 'fullScreen') change({ isFullScreen: said.isFullScreen })
    },
    hearElement(said: ElementNews) {
      if (said.kind === 'sound') change({ isAudible: said.isAudible ?? state.isAudible, isMuted: said.isMuted ?? state.isMuted })
      if (said.kind !== 'failed' || said.code === ABORTED) return
      const { address, code, name, isMainFrame } = said
      news.publish('failed', { address, code, name, isMainFrame })
    },
    crashed() {
      change({
        isCrashed: true,
        isLoading: false,
        stage: 'idle',
        isFullScreen: false,
        isAudible: false,
        hasFocus: false,
        dialog: undefined,
      })
      news.publish('crashed', undefined)
    },
  }
}
