import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { GuestDialog, GuestState } from '../../types/guests.ts'
import type { HeldGuest } from './held-guest.ts'

/** A page that hangs closes without asking. */
const ANSWERED_WITHIN_MS = 2000
const QUESTION: GuestDialog = { kind: 'beforeunload', message: '', text: '' }
const SEND_AGAIN: GuestDialog = { kind: 'sendAgain', message: '', text: '' }

type Page = { state: () => GuestState; change: (part: Partial<GuestState>) => void }

/**
 * Asks the person before they leave a page that may hold what they entered and wants to be asked about. In a guest, the browser only
 * reports the page's wish, and leaves.
 */
export function createLeaving({ news, parts, session, targetId }: HeldGuest, { change, state }: Page) {
  /** The person has done something in this document since they last agreed to leave it. */
  let isUsed = false
  /** An agent did the last thing in the page, so it may leave without a question. */
  let isAgents = false
  /** The frame that is navigating away from a page that wants to stay. */
  let onWay: string | undefined
  let question: { answer: (isLeft: boolean) => void; dialog: GuestDialog; isOnWay: boolean } | undefined
  let tellAsked = Promise.withResolvers<void>()

  function answer(isAccepted: boolean) {
    const answered = question
    question = undefined
    if (!answered) return
    change({ dialog: undefined })
    answered.answer(isAccepted)
  }
  async function ask({ dialog = QUESTION, isOnWay = false } = {}): Promise<boolean> {
    answer(false)
    const { promise, resolve } = Promise.withResolvers<boolean>()
    question = { answer: resolve, dialog, isOnWay }
    change({ dialog })
    tellAsked.resolve()
    tellAsked = Promise.withResolvers()
    const isLeft = await promise
    if (isLeft) isUsed = false
    return isLeft
  }

  session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
    if (type !== 'beforeunload') return
    answer(false)
    onWay = isUsed && !isAgents ? frameId : undefined
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    isUsed = false
    onWay = undefined
    answer(false)
  })

  // The page runs on while the question is open, and may have opened another dialog.
  session.on('Page.javascriptDialogClosed', () => question && change({ dialog: question.dialog }))
  // The load was stopped or replaced, or its address was for another app, such as `mailto:`.
  news.subscribe('finished', () => {
    onWay = undefined
    if (question?.isOnWay) answer(false)
  })
  for (const end of ['crashed', 'gone'] as const) news.subscribe(end, () => answer(false))

  /** Whether one of these frames answers yes. A frame that hangs doesn't hold up the others. */
  async function isSo(what: 'hasWorker' | 'holdsEntries' | 'wantsToStay', isAsked = (_frame: string) => true): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const asked = Array.from(parts.values()).flatMap(({ session: to, worlds }) =>
      Array.from(worlds)
        .filter(([, frame]) => isAsked(frame))
        .map(([contextId]) =>
          to.send('Runtime.evaluate', { expression: `tesselwickGuest.${what}()`, contextId }).then(
            ({ result }) => result.value === true && resolve(true),
            () => {}, // The frame no longer exists.
          ),
        ),
    )
    void Promise.all(asked).then(() => resolve(false))
    return withinTimeout(promise, ANSWERED_WITHIN_MS, () => false)
  }
  const holdsEntries = async () => isUsed && !state().isCrashed && (await isSo('holdsEntries'))
  const hasWorker = () => isSo('hasWorker', (frame) => frame === targetId)

  return {
    usedByPerson() {
      isUsed = true
      isAgents = false
    },
    /** The person navigates through the app. */
    byPerson: () => void (isAgents = false),
    /** Whether the app may leave the page. Another site may also have a service worker, which this page can't know about. */
    async maySetOut(canBeAsked: boolean, isForOtherSite: boolean): Promise<boolean> {
      if (!canBeAsked || !isUsed || isAgents || !(isForOtherSite || (await hasWorker()))) return true
      return !(await isSo('wantsToStay')) || ask()
    },
    /** The page itself was navigating, and our script in it has stopped that. */
    async calledOff(goOn: () => Promise<unknown>) {
      if (!isUsed || isAgents || (await ask())) await goOn()
    },
    byAgent: () => void (isAgents = true),
    answer,
    /** Settles once the person is asked the next time. */
    asked: () => tellAsked.promise,
    /** Whether a frame may load the document that it is navigating to. */
    async mayGo(frame: string): Promise<boolean> {
      if (onWay === undefined || (frame !== targetId && frame !== onWay)) return true
      onWay = undefined
      return ask({ isOnWay: true })
    },
    holdsEntries,
    /** Whether the form that led to a page may be sent once more, because the page is loaded again. Only the person may decide that. */
    maySendAgain: async () => !isAgents && (await ask({ dialog: SEND_AGAIN, isOnWay: true })),
    /** Whether something else may take the page's place. Asks the person if the page may hold what they entered. */
    mayLeave: async () => !question && (!(await holdsEntries()) || ask()),
    /** Whether the page may be closed. If not, asks the person, and calls `closes` once they agree. */
    async mayClose(closes: () => void): Promise<boolean> {
      // Closing a page that is already asking counts as an answer.
      if (question || !(await holdsEntries())) return true
      void ask().then((isLeft) => isLeft && closes())
      return false
    },
  }
}
